// The controller of a LaTeX tab. The test takes the role of the workbench.

import { type JSX, mergeProps } from "solid-js"
import { expect } from "vitest"
import { createState } from "#renderer/kit/state.ts"
import { LatexSourceDialogs } from "#renderer/latex/source/dialogs.tsx"
import type { LatexTabProps, TabEditor, TabReport } from "#renderer/latex/source/props.ts"
import { LatexRecovery } from "#renderer/latex/source/recovery.tsx"
import { createLatexState, type LatexController } from "#renderer/latex/source/source-controller.ts"
import type { LatexService } from "#renderer/test/latex/service.ts"
import { mount } from "#renderer/test/platform.tsx"

type Given = Partial<Omit<LatexTabProps, "bridge">>
type View = (controller: LatexController, props: LatexTabProps) => JSX.Element

/** Resolves when the first file can be edited. */
export async function openLatexTab(service: LatexService, given?: Given, view?: View) {
  const tab = await mountLatexTab(service, given, view)
  await tab.ready()
  return tab
}

export async function mountLatexTab(service: LatexService, given: Given = {}, view?: View) {
  const [changing, update] = createState<Given>(given)
  const set = (change: Given) => update((draft) => Object.assign(draft, change))
  let controller: LatexController
  let editor: TabEditor
  const reported: TabReport = { loading: true }
  const selections: (string | undefined)[] = []

  const defaults: LatexTabProps = {
    bridge: { latex: service.latex },
    accountID: "user-1",
    backend: "local",
    projectID: service.id,
    active: true,
    deleting: false,
    reviewing: false,
    selectionScope: "conversation",
    selectionActive: true,
    onSelectFile: (_scope, path) => selections.push(path),
    onWorkspaceState(report) {
      Object.assign(reported, report)
      if ("targetPath" in report) set({ preferredPath: undefined })
    },
    registerEditor(registered) {
      editor = registered
      return () => undefined
    }
  }
  const props = mergeProps(defaults, changing)

  function Content() {
    const made = (controller = createLatexState(props))
    return [<LatexSourceDialogs controller={made} />, view?.(made, props)]
  }
  const { unmount } = await mount(() => (
    <LatexRecovery {...props}>
      <Content />
    </LatexRecovery>
  ))

  return {
    get controller() {
      return controller
    },
    get state() {
      return controller.state
    },
    get editor() {
      return editor
    },
    reported,
    selections,
    set,
    unmount,
    ready: () => expect.poll(() => controller.editable() && !controller.awaitsSharing()).toBe(true),
    /** Appends text to the file, like an editor. */
    type(letters: string) {
      const { sharedText, edit, state } = controller
      const shared = sharedText()
      if (shared) shared.insert(shared.length, letters)
      else edit(state.content + letters)
    }
  }
}
