// Polls the progress of uploaded files until the service has processed them all.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createPageVisibility } from "#renderer/kit/page-visibility.ts"
import { createState } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const PAUSE_MS = 5000
const DONE = new Set(["SUCCESS", "COMPLETED"])
const FAILED = new Set(["FAILED", "ERROR", "CANCELLED"])

export const uploadState = ({ status }: Pick<ResourceProgress, "status">) =>
  DONE.has(status) ? "complete" : FAILED.has(status) ? "failed" : status === "UNKNOWN" ? "unknown" : "processing"

export function createUploadProgress(bridge: Pick<KnowledgeBridge, "progress">, uploads: () => readonly string[]) {
  const [state, update] = createState({ files: [] as ResourceProgress[], hasFailed: false, isLooking: false })
  const freshness = createFreshness()
  const isVisible = createPageVisibility()
  const key = createMemo(() => uploads().join("\n"))
  const isOpen = createMemo(() => state.hasFailed || state.files.some((file) => uploadState(file) === "processing"))

  async function look(isFirst = false) {
    const isFresh = freshness.supersede()
    update((draft) => (draft.isLooking = true))
    const answer = await bridge.progress([...uploads()]).catch(logFailure("ask for the progress of uploads"))
    if (!isFresh()) return
    update((draft) => {
      draft.isLooking = false
      draft.hasFailed = !answer?.ok
      if (answer?.ok) draft.files = answer.value
    })
    // The files are searchable now, so lists of knowledge bases reload on this event.
    if (!isFirst && !isOpen()) sendEvent("quorvel:tool-end", { module: "knowledge" })
  }

  createEffect(on(key, () => uploads().length > 0 && void look(true)))
  createEffect(() => {
    if (state.isLooking || !isOpen() || !isVisible()) return
    const timer = setTimeout(look, PAUSE_MS)
    onCleanup(() => clearTimeout(timer))
  })

  /** Whether the status can still change. "unknown" counts, because a new file may not be registered yet. */
  const canCheck = () => isOpen() || state.files.some((file) => uploadState(file) === "unknown")
  return { state, canCheck, check: () => void look() }
}
