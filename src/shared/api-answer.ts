/** The API has three names for the text of a failure; the first that holds one counts. */
type TextName = 'message' | 'error' | 'msg'

export function failureText(
  answer: unknown,
  names: TextName[] = ['message', 'error', 'msg'],
): string | undefined {
  const texts = (answer ?? {}) as Partial<Record<TextName, unknown>>
  return names.map((name) => texts[name]).find((text) => typeof text === 'string' && text !== '') as
    | string
    | undefined
}

/** A reply whose status tells of a failure; `status` is set for 401 only, which a new token may mend. */
export class StatusError extends Error {
  readonly status: number | undefined

  constructor(message: string, status: number) {
    super(message)
    this.status = status === 401 ? status : undefined
  }
}

export async function describeFailedStatus(response: Response): Promise<string> {
  const standard = `HTTP Error: ${response.status} - ${response.statusText}`
  try {
    const text = isJson(response) ? failureText(await response.json()) : await response.text()
    return text || standard
  } catch (error) {
    console.warn('[ApiClient] The failed reply has no readable text:', error)
    return standard
  }
}

/** The answer of a successful reply; fails when the business API says that the call did not succeed. */
export async function readAnswer(response: Response): Promise<unknown> {
  let text: string
  try {
    text = await response.text()
  } catch (error) {
    console.warn('[ApiClient] The reply broke off:', error)
    return { status: response.status, statusText: response.statusText }
  }
  if (!isJson(response)) return text
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    console.warn(`[ApiClient] The reply is no JSON, though it says so: ${text.length} characters`)
    return text
  }
  checkEnvelope(answer)
  return answer
}

function checkEnvelope(answer: unknown) {
  if (typeof answer !== 'object' || answer === null) return
  const { success, code } = answer as { success?: unknown; code?: unknown }
  if (success === false) throw new Error(failureText(answer) ?? '操作失败')
  if (code !== undefined && code !== 200)
    throw new Error(failureText(answer) ?? `请求失败(${code})`)
}

const isJson = (response: Response) =>
  response.headers.get('Content-Type')?.includes('application/json') ?? false
