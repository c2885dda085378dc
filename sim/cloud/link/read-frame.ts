/*
 * Checks the text of a frame in steps: JSON with a type, a type that is known, registration before
 * anything else, then the fields of that kind. The first step that fails decides the complaint.
 */
import { record } from '../forms'
import type { Frame } from '../shop'
import { type FrameKind, linkFrames } from './link-frames'

type ReadFrame =
  | { success: true; frame: Frame; kind: FrameKind }
  | { success: false; complaint: string; kind?: FrameKind }

/** A frame as a terminal sent it, or what is wrong with it. */
export function readFrame(text: string, isRegistered: boolean): ReadFrame {
  const frame = parseFrame(text)
  const kind = frame && Object.hasOwn(linkFrames, frame.type) ? linkFrames[frame.type] : undefined
  // The kind goes along when the type was known, because OrderServer takes the type of its
  // refusing reply from it.
  const refuse = (wrong: string): ReadFrame => ({
    success: false,
    complaint: `${text.slice(0, 200)} ${wrong}`,
    kind,
  })
  if (!frame) return refuse('is no JSON object with a type')
  if (!kind) return refuse('is of a type that no terminal sends')
  if (!isRegistered && frame.type !== 'register_electron_client') {
    return refuse('came before the registration')
  }
  const wrong = record(kind.fields)(frame)
  return wrong ? refuse(`is wrong: ${wrong}`) : { success: true, frame, kind }
}

export function parseFrame(text: string): Frame | undefined {
  try {
    // Valid JSON can also be null, a number or an array; these have no type and end as undefined.
    const frame = JSON.parse(text)
    return typeof frame?.type === 'string' ? frame : undefined
  } catch {
    return undefined
  }
}
