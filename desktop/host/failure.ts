import { EventEmitter } from "node:events"

/** The page, window or browser that was asked is no longer there. */
export class Gone extends Error {
  constructor(message = "Object has been destroyed") {
    super(message)
  }
}

/** What this layer itself still needs. */
const kept = new Set(["constructor", "emit", "end", "id", "isDestroyed"])

/** As in Electron, an object that has ended refuses whatever is asked of it. Only its listeners can still be removed. */
export function retire(object: EventEmitter): void {
  const refuse = (): never => {
    throw new Gone()
  }
  for (let part: object = object; part !== EventEmitter.prototype; part = Object.getPrototypeOf(part))
    for (const name of Object.getOwnPropertyNames(part))
      // Those of the emitter itself begin with an underscore.
      if (!kept.has(name) && !name.startsWith("_")) Object.defineProperty(object, name, { get: refuse, set: refuse })
}

/** A `catch` handler for work that nobody awaits. That a window closes in the middle of it is no news. */
export function report(doing: string) {
  return (error: unknown): undefined => {
    if (!(error instanceof Gone)) console.error(`[host] Failed to ${doing}:`, error)
  }
}

/** What `work` gives, or undefined once the time is up. */
export async function within<Value>(limitMs: number, work: Promise<Value>): Promise<Value | undefined> {
  const late = Promise.withResolvers<undefined>()
  const timer = setTimeout(late.resolve, limitMs, undefined)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}
