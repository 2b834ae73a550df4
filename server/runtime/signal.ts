import { Effect } from "effect"

/** Waits until the signal is aborted. */
export const untilAborted = (signal: AbortSignal) =>
  Effect.callback<void>((resume) => {
    const listener = () => resume(Effect.void)
    if (signal.aborted) return listener()
    signal.addEventListener("abort", listener, { once: true })
    return Effect.sync(() => signal.removeEventListener("abort", listener))
  })

/** The longest delay of a timer. Node fires timers with a longer one immediately. */
export const maxDelayMs = 2 ** 31 - 1
