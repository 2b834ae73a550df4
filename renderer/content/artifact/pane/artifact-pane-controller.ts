import { batch, createComputed, createMemo, createSignal, on, onCleanup, type ParentProps } from "solid-js"
import type { ArtifactContent } from "#renderer/content/artifact/artifact-content.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import type { ReadFile } from "#renderer/content/artifact/pictures.ts"
import { preparePreview, type Preview } from "#renderer/content/artifact/prepare.ts"
import { createState } from "#renderer/kit/state.ts"

const initial = { source: false, busy: false, error: "", zoom: 100, page: 0, pages: 1 }

export interface ArtifactViewProps extends ParentProps {
  path: string
  content: ArtifactContent | undefined
  /** Leaves out the file's name, for callers that show it themselves. */
  nameless?: boolean
  /**
   * Hides the switch to the source, for callers with a switch of their own. If there is no preview, the children are
   * shown.
   */
  previewOnly?: boolean
  /** Switches to the source, for callers that have something to point at there. */
  wantsSource?: boolean
  /** Reads the pictures that a document links. */
  readFile?: ReadFile | undefined
}

export type ArtifactPaneController = ReturnType<typeof createArtifactPane>

export function createArtifactPane(props: ArtifactViewProps, prepare = preparePreview) {
  const [state, update] = createState(initial)
  const [preview, setPreview] = createSignal<Preview>()
  const path = createMemo(() => props.path)
  const kind = createMemo(() => artifactKind(path()))
  // Reading a file again creates a new record, mostly with the same content.
  const content = createMemo(() => props.content && { ...props.content }, undefined, {
    equals: (a, b) => a?.content === b?.content && a?.encoding === b?.encoding
  })
  const page = createMemo(() => state.page)

  function show(next: Preview | undefined) {
    const previous = preview()
    setPreview(next)
    previous?.[Symbol.dispose]?.()
  }

  const fail = (error: string) => update((draft) => Object.assign(draft, { busy: false, error }))

  /** The last preview of the same file stays until the new one is ready. */
  function load() {
    const shownKind = kind()
    const shownContent = content()
    if (!shownKind || !shownContent) return
    const preparation = new AbortController()
    const { signal } = preparation
    onCleanup(() => preparation.abort())
    update((draft) => Object.assign(draft, { busy: true, error: "" }))

    function onPrepared(next: Preview) {
      if (signal.aborted) return next[Symbol.dispose]?.()
      batch(() => {
        show(next)
        update((draft) => Object.assign(draft, { busy: false, pages: (next.type === "image" && next.pages) || 1 }))
      })
    }

    function onFailed(error: unknown) {
      if (signal.aborted) return
      console.warn(`Could not preview ${path()}`, error)
      show(undefined)
      fail((error instanceof Error && error.message) || "preview")
    }

    const request = { path: path(), content: shownContent, page: state.page, readFile: props.readFile, signal }
    prepare(shownKind, request).then(onPrepared, onFailed)
  }

  createComputed(
    on(path, () => {
      show(undefined)
      update((draft) => Object.assign(draft, initial))
    })
  )
  createComputed(() => props.wantsSource && update((draft) => (draft.source = true)))
  createComputed(on([path, content, page], load))
  onCleanup(() => show(undefined))

  return {
    state,
    kind,
    preview,
    fail,
    showSource: (source: boolean) => update((draft) => (draft.source = source)),
    turnPage: (direction: 1 | -1) => update((draft) => (draft.page += direction)),
    setZoom: (percent: number) => update((draft) => (draft.zoom = percent))
  }
}
