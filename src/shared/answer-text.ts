/** Far above any answer that a terminal asks for, and below what holds up the program while it is read. */
export const LONGEST_ANSWER = 2 * 1024 ** 2

/** The text of an answer as it arrives, unpacked. One that is too long is broken off, never collected. */
export async function answerText(bytes: AsyncIterable<Uint8Array> | null): Promise<string> {
  const parts: Uint8Array[] = []
  let length = 0
  for await (const part of bytes ?? []) {
    length += part.length
    if (length > LONGEST_ANSWER) throw new Error(`an answer of more than ${LONGEST_ANSWER} bytes`)
    parts.push(part)
  }
  return new TextDecoder().decode(Buffer.concat(parts))
}
