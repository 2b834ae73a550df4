// The worktrees that the server is creating or changing. This state outlives the view that has started the change.

import { pathKey } from "#renderer/kit/path-key.ts"
import { createState } from "#renderer/kit/state.ts"
import type { createEmitter } from "#renderer/sync/server/event/emitter.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"

type Outcome = { status: "ready" } | { status: "failed"; message: string }

/** The time that a worktree gets for its files if the event that says it is ready may have been missed. */
const FILE_WRITE_MS = 3000

/** `list` returns the worktrees of the project with this root. */
export function createWorktrees(
  event: ReturnType<typeof createEmitter<Record<string, ServerEvent>>>,
  list: (root: string) => Promise<readonly string[]>
) {
  const [states, update] = createState<Record<string, { status: "pending" } | Outcome>>({})
  const [changing, updateChanging] = createState<Record<string, true>>({})
  const pending = new Map<string, PromiseWithResolvers<Outcome> & { root: string; directory: string }>()
  /** Outcomes of worktrees whose `create` is still running, because the event can arrive before the response. */
  const earlyOutcomes = new Map<string, Outcome>()
  let runningCreations = 0

  event.listen(({ name, details: { type, properties } }) => {
    if (type === "worktree.ready") setOutcome(name, { status: "ready" })
    if (type === "worktree.failed") setOutcome(name, { status: "failed", message: properties.message })
    if (type === "server.connected") for (const root of roots()) void checkPendingWorktrees(root)
  })

  function setOutcome(directory: string, outcome: Outcome) {
    const key = pathKey(directory)
    if (runningCreations > 0) earlyOutcomes.set(key, outcome)
    const waiting = pending.get(key)
    if (!waiting) return
    pending.delete(key)
    update((draft) => (draft[key] = outcome))
    waiting.resolve(outcome)
  }

  const roots = () => new Set([...pending.values()].map(({ root }) => root))

  /** Checks whether the worktrees exist, because the server doesn't repeat the events that were missed. */
  async function checkPendingWorktrees(root: string) {
    const waiting = [...pending].filter(([, worktree]) => worktree.root === root)
    try {
      const listed = new Set((await list(root)).map(pathKey))
      for (const [key, { directory }] of waiting) {
        if (listed.has(key)) setTimeout(() => setOutcome(directory, { status: "ready" }), FILE_WRITE_MS)
        else setOutcome(directory, { status: "failed", message: `There is no worktree at ${directory}` })
      }
    } catch (error) {
      console.warn(`Could not list the worktrees of ${root}`, error)
    }
  }

  /** Runs the call that creates a worktree. The server responds before it has written the files. */
  async function create<Created extends { directory: string }>(root: string, work: () => Promise<Created>) {
    runningCreations++
    try {
      const created = await work()
      const key = pathKey(created.directory)
      const outcome = earlyOutcomes.get(key)
      if (!outcome) pending.set(key, { ...Promise.withResolvers(), root, directory: created.directory })
      update((draft) => (draft[key] = outcome ?? { status: "pending" }))
      return created
    } finally {
      if (--runningCreations === 0) earlyOutcomes.clear()
    }
  }

  /** Marks the worktree as busy while it is removed or reset. */
  async function change<Result>(directory: string, work: () => Promise<Result>) {
    const key = pathKey(directory)
    updateChanging((draft) => (draft[key] = true))
    return work().finally(() => updateChanging((draft) => delete draft[key]))
  }

  function forget(directory: string) {
    pending.delete(pathKey(directory))
    update((draft) => delete draft[pathKey(directory)])
  }

  const status = (directory: string) => states[pathKey(directory)]?.status

  return {
    create,
    change,
    forget,
    /** Returns undefined if this page didn't create the worktree. */
    status,
    busy: (directory: string) => status(directory) === "pending" || pathKey(directory) in changing,
    /** Returns the outcome of the creation, as a promise while it is running. */
    outcome(directory: string): Outcome | Promise<Outcome> | undefined {
      const state = states[pathKey(directory)]
      return state?.status === "pending" ? pending.get(pathKey(directory))?.promise : state
    }
  }
}
