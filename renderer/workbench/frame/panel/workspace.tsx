// The tabs of all conversations. They stay mounted, so that editors keep their unsaved text and scroll position.

import { createEffect, createMemo, For, Match, onCleanup, type ParentProps, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { useBodies, type WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { NativeWorkspaceTab } from "#renderer/workbench/frame/native/native-tab.tsx"
import { useWritingSelection } from "#renderer/workbench/frame/native/selection.ts"
import { logViewFailure } from "#renderer/workbench/frame/native/viewport.tsx"
import { CloudOnly, PanelBoundary, PanelFailure } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { clearLatexSelection, selectLatex } from "#renderer/workbench/latex/selection.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { WorkspaceEditor, WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

/**
 * Given for LaTeX tabs, whose content is drawn by this page, so that the native side knows the
 * active tab without getting an area to draw in.
 */
const EMPTY_BOUNDS = { x: 0, y: 0, width: 0, height: 0 }

/**
 * Every tab in the state gets an element, whichever conversation it belongs to, and at most the
 * active one is visible. The two providers surround all tabs, so switching tabs doesn't recreate
 * them.
 */
export function WorkspacePanel(props: { visible: boolean }) {
  const shell = useShell()
  const { latex, manuscriptReview } = useBodies()
  // A memo, so that the effects below run again only when the boolean changes, and not on each
  // change of the state it is computed from.
  const visible = createMemo(() => props.visible)
  useTabViews(visible)
  useWritingSelection(visible)

  return (
    <Dynamic component={manuscriptReview?.Provider ?? NoProvider} visible={visible()}>
      <Dynamic component={latex?.Provider ?? NoProvider} visible={visible()}>
        <For each={shell.workspace.state.tabs}>
          {(tab) => {
            // Both conditions are needed: the active ID stays set while another panel covers the
            // tabs, and a tab must not count as active then.
            const active = () => visible() && shell.workspace.state.activeID === tab.id
            return (
              <div data-slot="panel-body" data-workspace-content={tab.id} hidden={!active()}>
                <PanelBoundary>
                  <TabBody tab={tab} active={active()} />
                </PanelBoundary>
              </div>
            )
          }}
        </For>
      </Dynamic>
    </Dynamic>
  )
}

/**
 * Keeps the tree the same when a body brings no provider of its own.
 */
const NoProvider = (props: ParentProps<{ visible: boolean }>) => <>{props.children}</>

/** Applies the state that native tab views report, and hides the views while this page's own content is visible. */
function useTabViews(visible: () => boolean) {
  const { native, workspace } = useShell()
  const views = native?.workspaceTabs
  // In a plain browser there are no native views to follow or hide.
  if (!views) return

  // `subscribe` returns the function that ends the subscription, and `onCleanup` calls it when the
  // panel is removed.
  onCleanup(
    views.subscribe(({ tabID, open, patch }) => {
      // A report can arrive for a tab that is no longer known, and is dropped. A patch applies to
      // a tab of any conversation, but a request to open another tab counts only if it comes from
      // the current one. Otherwise a background page could put a tab in front of the user.
      const scope = workspace.scopeOf(tabID)
      if (scope === undefined) return
      if (open && scope === workspace.state.scope) workspace.open(open)
      if (patch) workspace.patch(tabID, patch)
    })
  )

  // With no visible tab, or with a manuscript review, the native tab views must go, as they would
  // cover the page. A review also hides the single native view. Product tabs need nothing here,
  // because `NativeWorkspaceTab` receives the views itself.
  createEffect(() => {
    const tab = visible() ? workspace.activeTab() : undefined
    if (!tab || tab.manuscriptReview) views.hide().catch(logViewFailure)
    if (tab?.manuscriptReview) native.hide().catch(logViewFailure)
    else if (tab?.module === "latex") views.activate(tab.id, EMPTY_BOUNDS).catch(logViewFailure)
  })
  // Native views don't disappear with the elements of this page, so they are hidden explicitly.
  onCleanup(() => {
    views.hide().catch(logViewFailure)
    native.projectManager?.hide().catch(logViewFailure)
  })
}

function TabBody(props: { tab: WorkspaceTab; active: boolean }) {
  const { native, workspace } = useShell()
  const { latex, manuscriptReview, hasCloud } = useBodies()
  // A review wins over the module: a tab with the module "latex" and a `manuscriptReview` is a
  // "manuscript".
  const kind = () => (props.tab.manuscriptReview ? "manuscript" : props.tab.module === "latex" ? "latex" : "product")
  // Without a cloud the page never loads, so nothing else would reset this.
  createEffect(() => kind() === "product" && !hasCloud() && workspace.patch(props.tab.id, { loading: false }))
  // If the body or the native views for this kind are missing, no match applies and the fallback
  // shows a failure. It has no refresh button, since trying again wouldn't add the missing part.
  return (
    <Switch
      fallback={
        <div data-component="panel-notice">
          <PanelFailure />
        </div>
      }
    >
      <Match when={kind() === "manuscript" && manuscriptReview}>
        <Dynamic component={manuscriptReview?.Tab} tab={props.tab} />
      </Match>
      <Match when={kind() === "latex" && latex} keyed>
        {(bodies) => <LatexTab bodies={bodies} tab={props.tab} active={props.active} />}
      </Match>
      <Match when={kind() === "product" && native?.workspaceTabs} keyed>
        {(views) => (
          <CloudOnly>
            <NativeWorkspaceTab views={views} tab={props.tab} active={props.active} />
          </CloudOnly>
        )}
      </Match>
    </Switch>
  )
}

function LatexTab(props: { bodies: NonNullable<WorkbenchBodies["latex"]>; tab: WorkspaceTab; active: boolean }) {
  const { state, native, workspace, deletion } = useShell()
  const openProject = (targetID: string, targetPath?: string) =>
    workspace.open({ module: "latex", targetID, targetPath })

  // The returned function removes the editor only if it is still the registered one. When a tab
  // changes its project, the new canvas may register under the same tab ID before the old one
  // cleans up, and the new entry must survive that.
  function registerEditor(editor: WorkspaceEditor) {
    const { id } = props.tab
    workspace.editors.set(id, editor)
    return () => void (workspace.editors.get(id) === editor && workspace.editors.delete(id))
  }

  // The home doesn't report its state, so the tab would count as loading forever.
  createEffect(() => props.tab.targetID || workspace.patch(props.tab.id, { loading: false }))

  // Keyed by the project, so another `targetID` creates a new canvas instead of passing a
  // different project to a mounted editor. An empty ID shows the home.
  return (
    <Show when={props.tab.targetID} keyed fallback={<props.bodies.Home active={props.active} />}>
      {(projectID) => (
        <props.bodies.Canvas
          projectID={projectID}
          projectTitle={props.tab.title}
          preferredPath={props.tab.targetPath}
          revision={props.tab.revision}
          jobID={props.tab.jobID}
          pdfPage={props.tab.pdfPage}
          renamedFile={props.tab.renamedFile}
          place={props.tab.place}
          active={props.active}
          deleting={deletion.locked(projectID)}
          selectionScope={workspace.scopeOf(props.tab.id)}
          selectionActive={state.panel !== "documents" && workspace.isLatexSelected(props.tab.id)}
          onSelectFile={(scope, path) =>
            path ? void selectLatex(native, scope, { projectID, path }) : clearLatexSelection(native, scope, projectID)
          }
          onOpenProject={openProject}
          onBackHome={() => workspace.selectModule("latex")}
          onWorkspaceState={(patch) => workspace.patch(props.tab.id, patch)}
          registerEditor={registerEditor}
        />
      )}
    </Show>
  )
}
