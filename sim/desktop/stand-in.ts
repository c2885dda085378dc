import { EventEmitter } from 'node:events'

/** What a stand-in offers has the types of the real thing; it may offer less. */
export type Offers<T> = Partial<Omit<T, keyof EventEmitter>>

/** Asked for by promises, loggers and test tools on any object; no sign of a missing function. */
const probes =
  /^(then|toJSON|inspect|domain|nodeType|tagName|hasAttribute|asymmetricMatch|sample|getMockName|_isMockFunction|__esModule|\$\$typeof|@@.*)$/

function refuse(owner: string, key: string | symbol) {
  if (typeof key === 'string' && !probes.test(key)) {
    throw new Error(`the simulated desktop has no ${owner}.${key} yet`)
  }
}

/** The same object, except that using a part it does not have fails by name. */
export function loud<T extends object>(owner: string, object: T): T {
  return new Proxy(object, {
    get(target, key, receiver) {
      if (!(key in target)) refuse(owner, key)
      return Reflect.get(target, key, receiver)
    },
  })
}

/** Base of the platform's classes: an event emitter that is loud about what it does not have. */
export class PlatformObject extends EventEmitter {}
Object.setPrototypeOf(
  PlatformObject.prototype,
  new Proxy(EventEmitter.prototype, {
    get(target, key, receiver) {
      // The bundler numbers classes that share their name with an export.
      if (!(key in target)) refuse(receiver.constructor.name.replace(/\$\d+$/, ''), key)
      return Reflect.get(target, key, receiver)
    },
  }),
)

/** Emits an event whose default a listener can prevent, and tells whether one did. */
export function prevented(
  target: EventEmitter,
  name: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  const event = {
    ...details,
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true
    },
  }
  target.emit(name, event, ...args)
  return event.defaultPrevented
}
