// Waits for a worktree that is still being created: the server responds before its files exist.

import { ScopedKey } from "#renderer/platform/scope.ts"
import type { SessionAddress } from "#renderer/prompt/send/post.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

type Server = Pick<ServerSDK, "scope" | "worktrees">

export class WorktreeTimeoutError extends Error {}

const TIMEOUT_MS = 5 * 60_000

/** The controllers that cancel waiting prompts, by session. */
const cancellations = new Map<string, AbortController>()

/** Resolves to true when the prompt can be sent, and to false if the user has cancelled it. */
export async function waitForPromptWorktree({ scope, worktrees }: Server, { sessionID, directory }: SessionAddress) {
  const creation = worktrees.outcome(directory)
  if (!creation || ("status" in creation && creation.status === "ready")) return true

  const key = ScopedKey.from(scope, sessionID)
  const cancellation = cancellations.get(key) ?? new AbortController()
  cancellations.set(key, cancellation)
  const interrupted = Promise.withResolvers<undefined>()
  cancellation.signal.addEventListener("abort", () => interrupted.resolve(undefined))
  const timer = setTimeout(() => interrupted.reject(new WorktreeTimeoutError()), TIMEOUT_MS)
  try {
    const outcome = await Promise.race([creation, interrupted.promise])
    if (outcome?.status === "failed") throw new Error(outcome.message)
    return outcome !== undefined
  } finally {
    clearTimeout(timer)
    cancellations.delete(key)
    // A failure is reported only once. The folder may be repaired, so the server decides about the next attempt.
    if (!cancellation.signal.aborted) worktrees.forget(directory)
  }
}

/** Returns false if no prompt of the session was waiting. */
export function cancelWorktreeWait({ scope }: Pick<Server, "scope">, sessionID: string) {
  const cancellation = cancellations.get(ScopedKey.from(scope, sessionID))
  cancellation?.abort()
  return cancellation !== undefined
}
