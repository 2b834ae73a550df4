// Follows uploaded files until the service has read them all.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { failed } from "#renderer/platform/failed.ts"
import type { KnowledgeBridge } from "../bridge.ts"

const PAUSE_MS = 3000
const DONE = new Set(["SUCCESS", "COMPLETED"])
const FAILED = new Set(["FAILED", "ERROR", "CANCELLED"])

export const uploadState = ({ status }: Pick<ResourceProgress, "status">) =>
  DONE.has(status) ? "complete" : FAILED.has(status) ? "failed" : status === "UNKNOWN" ? "unknown" : "processing"

export function createUploadProgress(bridge: Pick<KnowledgeBridge, "progress">, uploads: () => readonly string[]) {
  const [state, update] = createState({ files: [] as ResourceProgress[], hasFailed: false })
  const freshness = createFreshness()
  const key = createMemo(() => uploads().join("\n"))
  let timer: ReturnType<typeof setTimeout> | undefined

  async function look(hasWaited = false) {
    const isFresh = freshness.supersede()
    const answer = await bridge.progress([...uploads()]).catch(failed("ask for the progress of uploads"))
    if (!isFresh()) return
    update((draft) => {
      draft.hasFailed = !answer?.ok
      if (answer?.ok) draft.files = answer.value
    })
    if (!answer?.ok || answer.value.some((file) => uploadState(file) === "processing"))
      timer = setTimeout(() => void look(true), PAUSE_MS)
    // What lists the knowledge base can now show them.
    else if (hasWaited) sendEvent("quorvel:tool-end", { module: "knowledge" })
  }

  createEffect(on(key, () => uploads().length > 0 && void look()))
  onCleanup(() => clearTimeout(timer))
  return state
}
