import { createEffect, createSignal, onCleanup, onMount, Show } from "solid-js"
import type { ListedFile } from "#common/records/file.ts"
import { artifactBytes } from "#renderer/content/artifact/artifact-content.ts"
import { artifactKind, artifactMime } from "#renderer/content/artifact/kind.ts"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { FilesController } from "#renderer/workbench/files/files-controller.ts"

/** Images cross the bridge as base64 strings, so only small ones are loaded, and few at a time. */
const THUMB_LIMIT = 2 * 1024 * 1024
const PARALLEL_READS = 2

const waitingReads = new Set<() => Promise<void>>()
let runningReads = 0

/** Keeps the image in memory only while it is visible. */
export function FileThumbnail(props: { panel: FilesController; file: ListedFile }) {
  const [isOnScreen, setOnScreen] = createSignal(false)
  const [address, setAddress] = createSignal<string>()
  let frame!: HTMLSpanElement

  onMount(() => {
    if (artifactKind(props.file.name) !== "image" || props.file.size >= THUMB_LIMIT) return
    const observer = new IntersectionObserver((entries) => setOnScreen(entries.at(-1)?.isIntersecting ?? false))
    observer.observe(frame)
    onCleanup(() => observer.disconnect())
  })

  createEffect(() => {
    const folder = props.panel.folder()
    const { path } = props.file
    if (!folder || !isOnScreen() || !props.panel.active()) return
    let isWanted = true
    const read = async () => {
      const bytes = artifactBytes(await folder.read(path))
      if (isWanted) setAddress(`data:${artifactMime(path)};base64,${bytes.toBase64()}`)
    }
    waitingReads.add(read)
    startReads()
    onCleanup(() => {
      isWanted = false
      waitingReads.delete(read)
      setAddress(undefined)
    })
  })

  return (
    <span ref={frame} data-slot="files-thumbnail">
      <Show when={address()} fallback={<FileIcon node={{ path: props.file.name, type: "file" }} />}>
        <img data-paper src={address()} alt="" decoding="async" onError={() => setAddress(undefined)} />
      </Show>
    </span>
  )
}

function startReads() {
  for (const read of waitingReads) {
    if (runningReads === PARALLEL_READS) return
    waitingReads.delete(read)
    runningReads++
    read()
      .catch(logFailure("read a thumbnail"))
      .finally(() => {
        runningReads--
        startReads()
      })
  }
}
