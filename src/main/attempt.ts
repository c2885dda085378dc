/** Runs one step of several, at once; what fails is told and costs only this step. */
export async function attempt(tag: string, name: string, work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.warn(`[${tag}] ${name} failed:`, error)
  }
}
