export function build(names?: string[], options?: { force?: boolean }): Promise<string[]>
export const FOR_TESTS: string[]
