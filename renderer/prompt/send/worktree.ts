// Worktrees that are still being made. The server answers their creation before their files are there.

import { runWithOwner } from "solid-js"
import { pathKey } from "#common/path-key.ts"
import { ScopedKey } from "#renderer/platform/scope.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import type { SessionAddress } from "./post.ts"

type WorktreeState = { status: "pending" } | Settled
type Settled = { status: "ready" } | { status: "failed"; message: string }
type Server = Pick<ServerSDK, "scope" | "event">

export class WorktreeTimeoutError extends Error {}

const TIMEOUT_MS = 5 * 60_000

const worktrees = new Map<string, { state: WorktreeState; settled: Promise<Settled> }>()
/** By session, how to cancel the sends that wait. */
const waits = new Map<string, AbortController>()

/** Runs the call that creates a worktree, and knows it as pending until the server has said how it ended. */
export async function createWorktree<Created extends { directory: string }>(
  server: Server,
  create: () => Promise<Created>
) {
  // The event may be faster than the answer that names the directory, so listening begins first.
  const heard = new Map<string, Settled>()
  let check = () => {}
  const listen = () =>
    server.event.listen(({ name, details }) => {
      if (details.type === "worktree.ready") heard.set(pathKey(name), { status: "ready" })
      if (details.type === "worktree.failed") heard.set(pathKey(name), { status: "failed", ...details.properties })
      check()
    })
  const stop = runWithOwner(null, listen)
  const created = await create().catch((error: unknown) => {
    stop?.()
    throw error
  })

  const { promise: settled, resolve } = Promise.withResolvers<Settled>()
  const key = keyOf(server, created.directory)
  worktrees.set(key, { state: { status: "pending" }, settled })
  check = () => {
    const state = heard.get(pathKey(created.directory))
    if (!state) return
    stop?.()
    worktrees.set(key, { state, settled })
    resolve(state)
  }
  check()
  return created
}

/** True when the send may go on, false when the user has cancelled it. */
export async function waitForPromptWorktree(server: Server, { sessionID, directory }: SessionAddress) {
  const worktree = worktrees.get(keyOf(server, directory))
  if (!worktree || worktree.state.status === "ready") return true

  const key = ScopedKey.from(server.scope, sessionID)
  const wait = waits.get(key) ?? new AbortController()
  waits.set(key, wait)
  const interrupted = Promise.withResolvers<undefined>()
  wait.signal.addEventListener("abort", () => interrupted.resolve(undefined))
  const timer = setTimeout(() => interrupted.reject(new WorktreeTimeoutError()), TIMEOUT_MS)
  try {
    const outcome = await Promise.race([worktree.settled, interrupted.promise])
    if (outcome?.status === "failed") throw new Error(outcome.message)
    return outcome !== undefined
  } finally {
    clearTimeout(timer)
    waits.delete(key)
    // Told once. The folder may be mended, and the event may have been lost: the next send is the server's to judge.
    if (!wait.signal.aborted) worktrees.delete(keyOf(server, directory))
  }
}

/** False when no send of the session was waiting. */
export function cancelWorktreeWait(server: Server, sessionID: string) {
  const wait = waits.get(ScopedKey.from(server.scope, sessionID))
  wait?.abort()
  return wait !== undefined
}

const keyOf = (server: Server, directory: string) => ScopedKey.from(server.scope, pathKey(directory))
