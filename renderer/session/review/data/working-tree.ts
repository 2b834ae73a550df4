// Reads the changed files from Git, and keeps the list up to date while it is shown.

import { createSignal, onCleanup } from "solid-js"
import type { VcsFileDiff } from "#common/records/vcs.ts"
import type { DirectorySDK } from "#renderer/sync/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

type VcsMode = "working" | "branch"

/** The context lines around each change in the list. Only an opened file is read as a whole. */
const CONTEXT_LINES = 3
const REFRESH_PAUSE_MS = 300

/** Reads the changes now, and again after each event that may have changed a file, until the owner is disposed. */
export function watchWorkingTree(sdk: DirectorySDK, mode: VcsMode) {
  const [diffs, setDiffs] = createSignal<readonly VcsFileDiff[]>()
  const [failure, setFailure] = createSignal<unknown>()
  const controller = new AbortController()
  const { signal } = controller
  let [isReading, isStale] = [false, false]
  onCleanup(() => controller.abort())

  /** Runs one request at a time. Events during a request cause one more after a pause. */
  async function refresh() {
    isStale = true
    if (isReading) return
    isReading = true
    while (isStale && !signal.aborted) {
      isStale = false
      await readChanges()
      await new Promise((resolve) => setTimeout(resolve, REFRESH_PAUSE_MS))
    }
    isReading = false
  }

  async function readChanges() {
    try {
      setDiffs((await sdk.api.vcs.diff({ mode, context: CONTEXT_LINES }, { signal })).data)
      setFailure(undefined)
    } catch (error) {
      if (signal.aborted) return
      console.warn("[session-review] failed to load vcs diff", { mode, error })
      setFailure(() => error)
    }
  }

  sdk.event.listen(({ details }) => {
    // Ignores events for Git's own files, because reading the changes may touch them.
    const isGitFile =
      details.type === "file.watcher.updated" && /(^|[\\/])\.git[\\/](?!.*HEAD$)/.test(details.properties.file)
    if (CHANGING_EVENTS.has(details.type) && !isGitFile) void refresh()
  })
  useServerSDK()().event.listen(({ details }) => details.type === "server.connected" && void refresh())
  // Reads again when the window gets the focus: not every server watches files, and the user may edit them elsewhere.
  window.addEventListener("focus", () => void refresh(), { signal })
  void refresh()

  return { diffs, failure, refresh }
}

const CHANGING_EVENTS: ReadonlySet<string> = new Set([
  "file.watcher.updated",
  "file.edited",
  "vcs.branch.updated",
  "session.diff",
  "session.idle"
])

/** Loads the patch of a file that is too large for the list. */
export async function loadReviewDiff(sdk: DirectorySDK, mode: VcsMode, path: string) {
  const { data } = await sdk.api.vcs.diff({ mode, context: CONTEXT_LINES, path })
  return data.find(({ file }) => file === path)?.patch
}
