// The entry of the editor's chunk. `loader.ts` recognises the chunk by this file's name.

import { createMemo, onCleanup, onMount, Show } from "solid-js"
import { keepClosedEditor, takeClosedEditor } from "#renderer/latex/editor/closed-editor.ts"
import { createFileEditor } from "#renderer/latex/editor/file-editor.ts"
import type { LatexEditorProps } from "#renderer/latex/editor/props.ts"

type ShownFile = Pick<LatexEditorProps, "path" | "shared">

export function LatexSourceEditor(props: LatexEditorProps) {
  // The object stays the same for the same file. A renamed file keeps its shared text, and thus its cursor and history.
  const file = createMemo((before?: ShownFile): ShownFile => {
    const next = { path: props.path, shared: props.shared }
    const isSame = before && (before.path === next.path || (next.shared && next.shared === before.shared))
    return isSame ? Object.assign(before, next) : next
  })
  return (
    <Show when={file()} keyed>
      {(_) => <FileEditor {...props} />}
    </Show>
  )
}

function FileEditor(props: LatexEditorProps) {
  let parent!: HTMLDivElement
  onMount(() => {
    const { fileKey } = props
    const { commands, captureState } = createFileEditor(props, parent, fileKey ? takeClosedEditor(fileKey) : undefined)
    props.registerCommands?.(commands)
    onCleanup(() => {
      if (fileKey) keepClosedEditor(fileKey, captureState())
      props.registerCommands?.(undefined)
    })
  })
  return <div ref={parent} data-component="latex-editor" />
}
