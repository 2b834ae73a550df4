/*
 * Keeps a tab's page placed over a viewport element that this component renders. Turning active
 * schedules a frame, and the page is then opened at the viewport's bounds; later size changes only
 * move it. The isOpened flag connects the parts: it gates resizing and decides whether a refresh
 * reloads the page or opens it again.
 */
import { createEffect, createMemo, on, onCleanup } from "solid-js"
import { snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useShell } from "../../shell/context.ts"
import type { WorkspaceTab } from "../../tabs/tab.ts"
import type { TabViews } from "./bridge.ts"
import { boundsOf, NativeViewport, sidebarLabels, warnOfView } from "./viewport.tsx"

/** A tab whose page the desktop draws. Hiding that page is up to the panel, and closing it to the tab store. */
export function NativeWorkspaceTab(props: { tab: WorkspaceTab; active: boolean; views: TabViews }) {
  const [{ workspace }, { t }] = [useShell(), useLanguage()]
  const active = createMemo(() => props.active)
  let viewport!: HTMLElement
  let isOpened = false
  let frame = 0

  // After a frame, when the slot has its size.
  function show() {
    // Drops a pending frame first, so a tab that turns inactive before the frame runs is not
    // opened.
    cancelAnimationFrame(frame)
    if (active()) frame = requestAnimationFrame(open)
  }
  createEffect(on(active, show))
  onCleanup(() => cancelAnimationFrame(frame))

  function open() {
    const labels = { ...sidebarLabels(t), inputFailed: t("quorvel.writing.inputFailed") }
    // Set before the answer arrives, so that size changes during the opening are passed on. A
    // failure takes it back.
    isOpened = true
    props.views.open(snapshot(props.tab), boundsOf(viewport), labels).catch(fail)
  }

  function fail(error: unknown) {
    warnOfView(error)
    isOpened = false
    workspace.patch(props.tab.id, { loading: false, failed: true })
  }

  // After a failure isOpened is false, so the failed state is cleared and the page is opened anew
  // instead of reloaded.
  function refresh() {
    if (isOpened) return void props.views.refresh(props.tab.id).catch(fail)
    workspace.patch(props.tab.id, { loading: true, failed: false })
    show()
  }

  return (
    <NativeViewport
      ref={(element) => (viewport = element)}
      loading={props.tab.loading}
      failed={props.tab.failed}
      onResize={(bounds) => active() && isOpened && props.views.resize(props.tab.id, bounds).catch(warnOfView)}
      onRefresh={refresh}
    />
  )
}
