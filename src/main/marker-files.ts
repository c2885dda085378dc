import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import type { OnboardingState } from '../shared/records/onboarding'
import { readJsonFile } from '../shared/state-file'

/** Small files of the first run and of reinstallations. Of most only the existence counts. */
export type MarkerFile =
  | '.onboarding_completed'
  | '.onboarding_state.json'
  /** left by the installer, except after an update */
  | '.reinstall_marker'
  /** when the operator chose to bind the reinstalled terminal anew */
  | '.reinstall_bind'
  /** left by the installer after an update */
  | '.cold_update_marker'

const pathOf = (marker: MarkerFile) => path.join(app.getPath('userData'), marker)

export const hasMarker = (marker: MarkerFile) => fs.existsSync(pathOf(marker))

export const readMarker = (marker: MarkerFile) =>
  hasMarker(marker) ? fs.readFileSync(pathOf(marker), 'utf8') : null

/** How far the first-run wizard has come; null when that is not known. */
export function readOnboardingState(): OnboardingState | null {
  const reading = readJsonFile(pathOf('.onboarding_state.json'))
  if (reading.state === 'locked') throw reading.error
  if (reading.state === 'damaged') console.error('[System]', reading.damage)
  return reading.state === 'read' ? (reading.value as OnboardingState) : null
}

/** Answers true, as the page expects it of every change that did not fail. */
export function writeMarker(marker: MarkerFile, text: string): true {
  fs.writeFileSync(pathOf(marker), text)
  return true
}

export function removeMarker(marker: MarkerFile): true {
  fs.rmSync(pathOf(marker), { force: true })
  return true
}
