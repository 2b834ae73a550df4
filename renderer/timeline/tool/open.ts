// Whether a tool card is open, and when its details are rendered.

import { type Accessor, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { listOf, recordOf } from "#common/json.ts"
import type { Part, ToolPart } from "#common/records/message.ts"
import { countOf, metadataOf } from "#renderer/timeline/tool/call.ts"
import { toolInfo } from "#renderer/timeline/tool/info.ts"

export interface OpenStateProps {
  defaultOpen?: boolean | undefined
  /** If given, the card is controlled: the caller keeps the state. */
  open?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
}

export function createOpenState(props: OpenStateProps) {
  const [ownOpen, setOwnOpen] = createSignal(untrack(() => props.defaultOpen ?? false))
  const open = createMemo(() => props.open ?? ownOpen())
  function setOpen(next: boolean) {
    if (props.open === undefined) setOwnOpen(next)
    props.onOpenChange?.(next)
  }
  return [open, setOpen] as const
}

/**
 * Becomes true one frame after the card opens, so that the click has an effect before heavy details are rendered. A card
 * that starts open is ready at once: a row that scrolls back into view must have its former height.
 */
export function createDeferredOpen(open: Accessor<boolean>) {
  const [ready, setReady] = createSignal(untrack(open))
  createEffect(
    on(open, (isOpen) => {
      if (!isOpen) return void setReady(false)
      const frame = requestAnimationFrame(() => setReady(true))
      onCleanup(() => cancelAnimationFrame(frame))
    })
  )
  return ready
}

/** Whether the card of a part starts open by the user's two settings. Returns undefined if the card decides. */
export function partDefaultOpen(part: Part, shell = false, edit = false) {
  const setting = part.type === "tool" && toolInfo(part.tool)?.opensWith
  if (!setting) return undefined
  return setting === "shell" ? shell : edit && !deletionOnly(part)
}

function deletionOnly(part: ToolPart) {
  const metadata = metadataOf(part)
  const files = listOf(metadata["files"])
  if (files.length > 0) return files.every((file) => recordOf(file)["type"] === "delete")
  const diff = recordOf(metadata["filediff"])
  return diff["additions"] === 0 && countOf(diff["deletions"]) > 0
}
