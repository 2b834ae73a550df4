/** The page, window or browser that was asked is no longer there. */
export class Gone extends Error {
  constructor(message = "Object has been destroyed") {
    super(message)
  }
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
