// Waits for work of a service, so that the model doesn't ask for its state again and again.

import { setTimeout as sleep } from "node:timers/promises"

const WAIT_MS = 30_000
const PAUSE_MS = 500

/** Repeats a request until the work has ended. After half a minute, returns the answer about the unfinished work. */
export async function waitForEnd<Answer>(
  read: () => Promise<Answer>,
  hasEnded: (answer: Answer) => boolean,
  signal: AbortSignal
) {
  for (const deadline = Date.now() + WAIT_MS; ;) {
    const answer = await read()
    if (hasEnded(answer) || Date.now() >= deadline) return answer
    await sleep(PAUSE_MS, undefined, { signal })
  }
}
