export function build(names?: string[], options?: { force?: boolean }): Promise<string[]>
