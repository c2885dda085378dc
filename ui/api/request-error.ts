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

/** Whether the cloud takes the request's login for none, or for one that has ended. */
export const isLoginRefused = ({ status, data }: RequestError) =>
  status === 401 || (Number(status) < 300 && String(data?.code) === '401')

/** Whether the cloud may have done in spite of the failure what it was asked for: only a refusal says no. */
export const mayHaveWorked = (error: unknown) =>
  !(error instanceof RequestError) || (error.status ?? 500) >= 500

/** The cloud's name for why it refused: in the reply's `data`, or beside it. */
export function errorCodeOf(error: unknown): string {
  const body = error instanceof RequestError ? error.data : undefined
  const inside = body?.data as { error_code?: unknown } | null | undefined
  return String(inside?.error_code ?? body?.error_code ?? '')
}
