/** The one failure of a cloud request. Its message can be shown as it stands. */
export class RequestError extends Error {
  override readonly name = 'RequestError'
  constructor(
    message: string,
    /** absent when no reply arrived */
    readonly status?: number,
    /** the reply's body; absent when no reply arrived */
    readonly data?: Record<string, unknown>,
  ) {
    super(message)
  }
}

/** The cloud's name for why it refused: in the reply's `data`, or beside it. */
export function errorCodeOf(error: unknown): string {
  const body = error instanceof RequestError ? error.data : undefined
  const inside = body?.data as { error_code?: unknown } | null | undefined
  return String(inside?.error_code ?? body?.error_code ?? '')
}
