// What a tab tells the workbench of itself, and through it the agent.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { TabEditor } from "#renderer/latex/source/props.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"

export function reportToWorkbench({ state, props, isCurrent }: TabContext, editor: TabEditor) {
  onCleanup(props.registerEditor(editor))

  // Also from a tab that was never shown: counted as loading, it would block every review and the deletion.
  const dirty = createMemo(() => editor.dirty())
  createEffect(
    on([() => state.loading, dirty], ([loading, dirty]) => props.onWorkspaceState({ loading, dirty, failed: false }))
  )
  const title = createMemo(() => state.project?.title)
  createEffect(on(title, (title) => title && props.onWorkspaceState({ title })))

  // Between two files the agent keeps the first, so that it never finds nothing open.
  const shownPath = createMemo((before: string) => (state.loading ? before : state.path), "")
  createEffect(
    on([shownPath, () => state.mode], ([path, mode]) => path && props.onWorkspaceState({ place: { path, mode } }))
  )
  const scope = createMemo(() => (props.selectionActive && shownPath() ? props.selectionScope : undefined))
  createEffect(
    on(scope, (scope) => {
      if (!scope) return
      createEffect(on(shownPath, (path) => path && isCurrent() && props.onSelectFile(scope, path)))
      onCleanup(() => props.onSelectFile(scope, undefined))
    })
  )
}
