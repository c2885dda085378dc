import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'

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

/** Answers true, as the page expects it of every change that did not fail. */
export function writeMarker(marker: MarkerFile, text: string): true {
  fs.writeFileSync(pathOf(marker), text)
  return true
}

export function removeMarker(marker: MarkerFile): true {
  fs.rmSync(pathOf(marker), { force: true })
  return true
}
