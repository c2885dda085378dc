/**
 * The body of an operation that is agreed on and still to be written: whoever calls it learns its name.
 * It takes the arguments only to have them named in the signature.
 */
export function notBuilt(operation: string, ..._args: unknown[]): never {
  throw new Error(`${operation} is not built yet`)
}
