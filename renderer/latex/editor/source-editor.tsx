// The entry of the editor's chunk. `loader.ts` knows the chunk by this file's name.

import { createMemo, onCleanup, onMount, Show } from "solid-js"
import { createFileEditor, type Place } from "./file-editor.ts"
import type { LatexEditorProps } from "./props.ts"

type ShownFile = Pick<LatexEditorProps, "path" | "shared">

export function LatexSourceEditor(props: LatexEditorProps) {
  const places = new Map<string, Place>()
  // One object for as long as it is the same file. A renamed one keeps its shared text, and so its cursor and history.
  const file = createMemo((before?: ShownFile): ShownFile => {
    const now = { path: props.path, shared: props.shared }
    const isSame = before && (before.path === now.path || (now.shared && now.shared === before.shared))
    return isSame ? Object.assign(before, now) : now
  })
  return (
    <Show when={file()} keyed>
      {(shown) => <FileEditor editor={props} file={shown} places={places} />}
    </Show>
  )
}

function FileEditor(props: { editor: LatexEditorProps; file: ShownFile; places: Map<string, Place> }) {
  let parent!: HTMLDivElement
  onMount(() => {
    const { editor, file, places } = props
    const { commands, place } = createFileEditor(editor, parent, places.get(file.path))
    editor.registerCommands?.(commands)
    onCleanup(() => {
      const left = place()
      if (left) places.set(file.path, left)
      editor.registerCommands?.(undefined)
    })
  })
  return <div ref={parent} data-component="latex-editor" />
}
