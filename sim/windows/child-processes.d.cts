/**
 * Types for TypeScript callers of the command hook and its switch.
 */
export function answerInProcess(isWanted?: boolean): void
export function attachCommands(): void
