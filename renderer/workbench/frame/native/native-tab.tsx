import { createEffect, createMemo, on, onCleanup } from "solid-js"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import { boundsOf } from "#renderer/kit/element-bounds.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { logViewFailure, NativeViewport, sidebarLabels } from "#renderer/workbench/frame/native/viewport.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

const RETRY_MS = 250

/** A tab whose page is drawn by the main process. The panel hides that page, and the tab store closes it. */
export function NativeWorkspaceTab(props: { tab: WorkspaceTab; active: boolean; views: QuorvelApi["workspaceTabs"] }) {
  const { workspace } = useShell()
  const { t } = useLanguage()
  const active = createMemo(() => props.active)
  let viewport!: HTMLElement
  let isOpened = false
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function cancelShow() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    frame = 0
  }
  // Waits one frame, until the viewport has its size.
  function show() {
    cancelShow()
    if (active()) frame = requestAnimationFrame(() => void open().catch(fail))
  }
  createEffect(on(active, show))
  onCleanup(cancelShow)

  // A new document is linked to the conversation before its title is known, and can be renamed later.
  createEffect(() => {
    const { targetID, title } = props.tab
    if (targetID) SessionDocumentRegistry.updateSessionDocument(targetID, { title })
  })

  async function open() {
    const ownFrame = frame
    const labels = { ...sidebarLabels(t), inputFailed: t("quorvel.writing.inputFailed") }
    isOpened = true
    const isPlaced = await props.views.open(snapshot(props.tab), boundsOf(viewport), labels)
    // The main process has shown another view meanwhile. Retries unless this tab was shown again or hidden.
    if (!isPlaced && frame === ownFrame) timer = setTimeout(show, RETRY_MS)
  }

  function fail(error: unknown) {
    logViewFailure(error)
    isOpened = false
    workspace.patch(props.tab.id, { loading: false, failed: true })
  }

  /** Shows the page afterwards, because one that has closed itself must be created again. */
  function refresh() {
    workspace.patch(props.tab.id, { loading: true, failed: false })
    props.views.refresh(props.tab.id).then(show, fail)
  }

  return (
    <NativeViewport
      ref={(element) => (viewport = element)}
      loading={props.tab.loading}
      failed={props.tab.failed}
      onResize={(bounds) => active() && isOpened && props.views.resize(props.tab.id, bounds).catch(logViewFailure)}
      onRefresh={refresh}
    />
  )
}
