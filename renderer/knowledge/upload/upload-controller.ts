// Polls the progress of uploaded files until the service has processed them all.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createPageVisibility } from "#renderer/kit/page-visibility.ts"
import { createState } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const POLL_MS = 5000
const DONE = new Set(["SUCCESS", "COMPLETED"])
const FAILED = new Set(["FAILED", "ERROR", "CANCELLED"])

export const uploadState = ({ status }: Pick<ResourceProgress, "status">) =>
  DONE.has(status) ? "complete" : FAILED.has(status) ? "failed" : status === "UNKNOWN" ? "unknown" : "processing"

export function createUploadProgress(bridge: Pick<KnowledgeBridge, "progress">, uploads: () => readonly string[]) {
  const [state, update] = createState({ files: [] as ResourceProgress[], hasFailed: false, isChecking: false })
  const freshness = createFreshness()
  const isVisible = createPageVisibility()
  const uploadsKey = createMemo(() => uploads().join("\n"))
  const isInProgress = createMemo(
    () => state.hasFailed || state.files.some((file) => uploadState(file) === "processing")
  )

  async function checkProgress(isFirst = false) {
    const isFresh = freshness.supersede()
    update((draft) => (draft.isChecking = true))
    const answer = await bridge.progress([...uploads()]).catch(logFailure("ask for the progress of uploads"))
    if (!isFresh()) return
    update((draft) => {
      draft.isChecking = false
      draft.hasFailed = !answer?.ok
      if (answer?.ok) draft.files = answer.value
    })
    // The files are searchable now, so lists of knowledge bases reload on this event.
    if (!isFirst && !isInProgress()) sendEvent("quorvel:tool-end", { module: "knowledge" })
  }

  createEffect(on(uploadsKey, () => uploads().length > 0 && void checkProgress(true)))
  createEffect(() => {
    if (state.isChecking || !isInProgress() || !isVisible()) return
    const timer = setTimeout(checkProgress, POLL_MS)
    onCleanup(() => clearTimeout(timer))
  })

  /** Whether the status can still change. "unknown" counts, because a new file may not be registered yet. */
  const canCheck = () => isInProgress() || state.files.some((file) => uploadState(file) === "unknown")
  return { state, canCheck, check: () => void checkProgress() }
}
