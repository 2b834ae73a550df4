// The entry of the editor's chunk. `loader.ts` knows the chunk by this file's name.

import { createMemo, onCleanup, onMount, Show } from "solid-js"
import { createFileEditor, type Place } from "./file-editor.ts"
import type { LatexEditorProps } from "./props.ts"

export function LatexSourceEditor(props: LatexEditorProps) {
  const places = new Map<string, Place>()
  const path = createMemo(() => props.path)
  const file = createMemo(() => ({ path: path() }))
  return (
    <Show when={file()} keyed>
      {(shown) => <FileEditor editor={props} path={shown.path} places={places} />}
    </Show>
  )
}

function FileEditor(props: { editor: LatexEditorProps; path: string; places: Map<string, Place> }) {
  let parent!: HTMLDivElement
  onMount(() => {
    const { editor, path, places } = props
    const { commands, place } = createFileEditor(editor, parent, places.get(path))
    editor.registerCommands?.(commands)
    onCleanup(() => {
      const left = place()
      if (left) places.set(path, left)
      editor.registerCommands?.(undefined)
    })
  })
  return <div ref={parent} data-component="latex-editor" />
}
