// What version control says has changed, kept current for as long as somebody looks.

import { createSignal, onCleanup } from "solid-js"
import type { VcsFileDiff } from "#common/vcs.ts"
import type { DirectorySDK } from "#renderer/sync/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

type VcsMode = "working" | "branch"

/** The list comes with a few lines around each change. Only a file that is opened is read whole. */
const CONTEXT_LINES = 3
const REFRESH_PAUSE_MS = 300

/** Reads now, and again after whatever may have changed a file, until its owner ends. */
export function watchWorkingTree(sdk: DirectorySDK, mode: VcsMode) {
  const [diffs, setDiffs] = createSignal<readonly VcsFileDiff[]>()
  const [failure, setFailure] = createSignal<unknown>()
  const ending = new AbortController()
  const { signal } = ending
  let [isReading, isStale] = [false, false]
  onCleanup(() => ending.abort())

  /** One request at a time: a burst of changes is answered by one more, after a pause. */
  async function refresh() {
    isStale = true
    if (isReading) return
    isReading = true
    while (isStale && !signal.aborted) {
      isStale = false
      await read()
      await new Promise((resolve) => setTimeout(resolve, REFRESH_PAUSE_MS))
    }
    isReading = false
  }

  async function read() {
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
    // Reading the changes may itself touch the repository's own files.
    const isOwn =
      details.type === "file.watcher.updated" && /(^|[\\/])\.git[\\/](?!.*HEAD$)/.test(details.properties.file)
    if (CHANGING_EVENTS.has(details.type) && !isOwn) void refresh()
  })
  useServerSDK()().event.listen(({ details }) => details.type === "server.connected" && void refresh())
  // Not every server watches files, and she also writes in other programs.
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

/** The patch that the list had no room for. It is asked for by its path: another directory would start another instance. */
export async function loadReviewDiff(sdk: DirectorySDK, mode: VcsMode, path: string) {
  const { data } = await sdk.api.vcs.diff({ mode, context: CONTEXT_LINES, path })
  return data.find(({ file }) => file === path)?.patch
}
