/** Runs `work`; when it fails, the answer says why. */
export async function orFailure<Reply>(work: () => Reply | Promise<Reply>) {
  try {
    return await work()
  } catch (error) {
    console.error('[Main] request failed:', error)
    return { success: false as const, error: (error as Error).message }
  }
}

/** Runs `work`; when it fails, the answer is `otherwise`. */
export async function orElse<Reply>(otherwise: Reply, work: () => Reply | Promise<Reply>) {
  try {
    return await work()
  } catch (error) {
    console.error('[Main] request failed:', error)
    return otherwise
  }
}
