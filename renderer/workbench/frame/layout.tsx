// The conversation beside the panel region. Opening a panel changes only classes and widths, so the conversation stays.

import { createComputed, createMemo, lazy, type ParentProps, Show } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { ResizeSeparator } from "#renderer/kit/panel/resize/separator.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { type Bodies, useBodies } from "#renderer/workbench/bodies.ts"
import { ShellNavigation } from "#renderer/workbench/frame/navigation/navigation.tsx"
import { RoundtableStatus } from "#renderer/workbench/frame/roundtable.tsx"
import { usePanelLabel } from "#renderer/workbench/frame/tabs/tab-label.tsx"
import { CONVERSATION_ID, ImmersiveDockHeader } from "#renderer/workbench/immersive/immersive-header.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { dockMax, dockMin, knowledgeMin } from "#renderer/workbench/shell/state/layout.ts"
import type { WorkbenchSidebar } from "#renderer/workbench/sidebar/shell.ts"
import "./layout.css"

const PanelRegion = lazy(() => import("#renderer/workbench/frame/panel/region.tsx"))

export function ShellWorkspace(props: ParentProps<{ sidebar: WorkbenchSidebar }>) {
  const shell = useShell()
  const panelLabel = usePanelLabel()
  const { t } = useLanguage()
  const { state, immersive } = shell
  const dock = createDock(shell, useBodies())
  const isImmersiveCollapsed = () => immersive.enabled() && !immersive.expanded()
  const needsRegion = createMemo((before) => before || dock.panel() || shell.workspace.state.tabs.length > 0)
  const regionLabel = () => {
    const panel = dock.panel()
    return panel ? panelLabel(panel) : undefined
  }

  // Hiding the panel would drop the focus. It goes to the message box, because an IME needs a focused field.
  let region: HTMLElement | undefined
  createComputed(() => {
    if (!dock.panel() && region?.contains(document.activeElement)) queueMicrotask(() => focusEditor(activeEditor()))
  })

  return (
    <div
      ref={(root) => {
        dock.measure(root)
        immersive.setRoot(root)
      }}
      class="qv-workbench"
      classList={{
        "qv-workbench-split": dock.panel() !== null,
        "qv-dock-collapsed": dock.isCollapsed(),
        "qv-dock-knowledge": dock.isKnowledge(),
        "qv-immersive": immersive.enabled(),
        "qv-immersive-collapsed": isImmersiveCollapsed()
      }}
      data-narrow={flag(dock.isNarrow())}
    >
      <div data-slot="agent-dock" style={{ "--qv-dock": `${dock.width()}px`, ...immersive.style() }}>
        <Show when={immersive.enabled()}>
          <ImmersiveDockHeader />
        </Show>
        <div id={CONVERSATION_ID}>{props.children}</div>
        <Show when={state.scholarRunning && !isImmersiveCollapsed()}>
          <RoundtableStatus />
        </Show>
        <ShellNavigation sidebar={props.sidebar} />
      </div>
      <ResizeSeparator
        label={t("quorvel.agentDock")}
        value={dock.width()}
        min={dockMin}
        max={dock.max()}
        disabled={!dock.panel() || dock.isNarrow()}
        dragKey={`${dock.panel()}:${state.account?.userID ?? ""}`}
        onValueChange={dock.resize}
        onDblClick={shell.resetLayout}
      />
      <section ref={region} data-slot="panel-region" hidden={!dock.panel()} aria-label={regionLabel()}>
        <Show when={needsRegion()}>
          <PanelRegion panel={dock.panel()} />
        </Show>
      </section>
    </div>
  )
}

/** Up to this width, both get half of the room. */
const NARROW_WIDTH = 760

/** Divides the workbench's width between the conversation and the open panel. */
function createDock(shell: Shell, bodies: Bodies) {
  const { state } = shell
  const { size, observe } = createElementSize()
  const workbenchWidth = createMemo(() => size().width || innerWidth)

  // Stored preferences and events of tools may name a panel that this application doesn't have.
  const panel = createMemo(() => {
    const hasBody = state.panelDetail || shell.workspace.activeTab()?.manuscriptReview
    return state.panel && (hasBody || bodies.hasPanel(state.panel)) ? state.panel : null
  })
  // The documents home doesn't belong to a conversation, and uses the full width.
  const isCollapsed = () => state.dockCollapsed || panel() === "documents"
  // The knowledge panel keeps its width when the window is resized, and the conversation gets the rest.
  const isKnowledge = () => panel() === "knowledge" && !state.sourcePath && !isCollapsed()
  const max = () => Math.max(dockMin, isKnowledge() ? workbenchWidth() - knowledgeMin : dockMax(workbenchWidth()))
  const preferredWidth = () => (isKnowledge() ? workbenchWidth() - state.knowledgeWidth : state.dock)

  return {
    panel,
    isCollapsed,
    isKnowledge,
    isNarrow: () => workbenchWidth() <= NARROW_WIDTH,
    max,
    width: () => Math.max(dockMin, Math.min(preferredWidth(), max())),
    resize: (width: number) =>
      isKnowledge()
        ? shell.resizeKnowledge(workbenchWidth() - width, workbenchWidth())
        : shell.resizeDock(width, workbenchWidth()),
    measure: observe
  }
}
