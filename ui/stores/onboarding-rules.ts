/*
 * Holds one rule per wizard step, found by its index, and names for those indexes, so the list and
 * the constants must change together.
 */
import type { MessageKey } from '../../src/i18n/catalogue-keys'

interface StepRule {
  canSkip: boolean
  /** skipping it ends the wizard */
  skipToEnd: boolean
  skipWarning?: MessageKey
}

const fixed: StepRule = { canSkip: false, skipToEnd: false }

/** Start, company, store, this terminal, first printer, end. */
export const ONBOARDING_STEP_RULES: StepRule[] = [
  fixed,
  fixed,
  { canSkip: true, skipToEnd: true, skipWarning: 'onboarding.skipStoreBindWarning' },
  fixed,
  { canSkip: true, skipToEnd: true, skipWarning: 'onboarding.skipPrinterConfigWarning' },
  fixed,
]
export const COMPANY_STEP = 1
export const STORE_STEP = 2
export const DEVICE_STEP = 3
export const PRINTER_STEP = 4
export const LAST_STEP = 5

/**
 * A step outside 0 to 5, such as 6, gets the fixed rule and cannot be skipped.
 */
export const ruleOf = (step: number): StepRule => ONBOARDING_STEP_RULES[step] ?? fixed
