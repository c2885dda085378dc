/** Where the operator is in the first-run wizard; kept across restarts. */
export interface OnboardingState {
  skipped_all: boolean
  current_step: number
  sub_step: string
  register_step: number
  tenant_confirm_sub_step: string
  skipped_steps: number[]
  printer_skipped: boolean
  prompt_dismissed_at: number | null
}
