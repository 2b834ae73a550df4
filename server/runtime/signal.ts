import { Effect } from "effect"

/** Waits for a signal, such as the `abort` of a tool call. */
export const fired = (signal: AbortSignal) =>
  Effect.callback<void>((resume) => {
    const listener = () => resume(Effect.void)
    if (signal.aborted) return listener()
    signal.addEventListener("abort", listener, { once: true })
    return Effect.sync(() => signal.removeEventListener("abort", listener))
  })

/** Node fires a timer with a longer delay at once. */
export const longestDelayMs = 2 ** 31 - 1
