import { EventEmitter } from "node:events"

/** Thrown when a page, window or browser no longer exists. */
export class DestroyedError extends Error {
  constructor(message = "Object has been destroyed") {
    super(message)
  }
}

/** The members that this layer itself still needs. */
const usableMembers = new Set(["constructor", "emit", "end", "id", "isDestroyed"])

/** Makes an object that has ended throw on every access, as in Electron. Only its listeners can still be removed. */
export function throwOnAccess(object: EventEmitter): void {
  const refuse = (): never => {
    throw new DestroyedError()
  }
  for (let part: object = object; part !== EventEmitter.prototype; part = Object.getPrototypeOf(part))
    for (const name of Object.getOwnPropertyNames(part))
      // The members of the emitter itself begin with an underscore.
      if (!usableMembers.has(name) && !name.startsWith("_"))
        Object.defineProperty(object, name, { get: refuse, set: refuse })
}

/**
 * Returns a `catch` handler for work that isn't awaited. It ignores errors of windows that were closed during the work.
 */
export function logFailure(doing: string) {
  return (error: unknown): undefined => {
    if (!(error instanceof DestroyedError)) console.error(`[host] Failed to ${doing}:`, error)
  }
}

/** Returns the result of `work`, or undefined if the time is up. */
export async function resultWithin<Value>(limitMs: number, work: Promise<Value>): Promise<Value | undefined> {
  const late = Promise.withResolvers<undefined>()
  const timer = setTimeout(late.resolve, limitMs, undefined)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}
