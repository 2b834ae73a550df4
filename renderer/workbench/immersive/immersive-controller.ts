// Immersive mode, in which the conversation floats over a LaTeX editor instead of standing beside it.

import {
  batch,
  createComputed,
  createEffect,
  createMemo,
  createSignal,
  type JSX,
  on,
  onCleanup,
  untrack
} from "solid-js"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import type { SessionDocument } from "#renderer/session/documents/document.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import {
  immersiveDefaultHeight,
  immersiveGap,
  immersiveLayout,
  immersiveMinHeight
} from "#renderer/workbench/immersive/layout.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import type { ShellStore } from "#renderer/workbench/shell/state/shell-state.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

/** The editor below the floating conversation. */
interface ImmersiveAnchor {
  module: string
  id: string
  element: HTMLElement
}

const immersiveHeightKey = "quorvel.immersive.height"
/** The height of the dock's header and borders. */
const CHROME_HEIGHT = 50
/** Used until the editor is measured. A conversation without any width would lose its scroll position. */
const HIDDEN_WIDTH = 360
const UNMEASURED = { left: 0, bottom: immersiveGap, width: 0, height: 0 }

export function createImmersiveController(
  { state, setState }: ShellStore,
  workspace: WorkspaceTabStore,
  hidePanel: () => void
) {
  const [root, setRoot] = createSignal<HTMLElement>()
  const [anchor, setAnchor] = createSignal<ImmersiveAnchor>()
  const [box, setBox] = createSignal(UNMEASURED)
  const [height, setHeight] = createSignal(readImmersiveHeight())
  const [working, setWorking] = createSignal(false)
  const [blockedSession, setBlockedSession] = createSignal<string>()

  const conversation = createMemo(() => state.conversationID)
  const account = createMemo(() => accountKey(state))
  const linked = createMemo(() => SessionDocumentRegistry.sessionDocuments(conversation()))
  const project = () =>
    blockedSession() === conversation() ? undefined : immersiveDocument(linked(), workspace.activeTab())
  const available = () => project() !== undefined
  const layout = createMemo(() => immersiveLayout(box().width, box().height, height(), state.immersiveCollapsed))
  /** The editor's element, if its tab is the active one. */
  const editor = createMemo(() => {
    const current = anchor()
    const tab = workspace.activeTab()
    return current && current.module === tab?.module && current.id === tab.targetID ? current.element : undefined
  })

  function enter() {
    const targetID = project()?.id
    if (!targetID) return
    batch(() => {
      workspace.open({ module: "latex", targetID })
      setState({ immersive: true, immersiveCollapsed: false, dockCollapsed: false, panelDetail: null })
    })
  }

  const exit = () => setState({ immersive: false, dockCollapsed: false })

  /** Expands the conversation. If the editor is too low for both, the editor is hidden. */
  function expand() {
    if (!state.immersive) return
    setState({ immersiveCollapsed: false })
    if (layout().expanded || box().height === 0) return
    hidePanel()
    exit()
  }

  function mustExit() {
    if (!state.immersive) return false
    const tab = workspace.activeTab()
    const isEditable = tab?.module === "latex" && tab.targetID && !tab.manuscriptReview && (!tab.failed || editor())
    return !(isEditable && state.panel === "latex" && !state.panelDetail && !state.login && available())
  }

  // Checked again in a microtask, because the conditions may fail between the steps of one change.
  createEffect(() => mustExit() && queueMicrotask(() => untrack(mustExit) && exit()))

  createComputed(on(conversation, () => setBlockedSession(undefined)))
  createComputed(
    on(account, (_, previous) => {
      if (!previous) return
      setWorking(false)
      setBlockedSession(conversation())
      exit()
    })
  )

  createEffect(() => {
    const frame = root()
    const element = editor()
    if (!state.immersive || !frame || !element) return void setBox(UNMEASURED)
    const measure = () => setBox(boxWithin(frame, element))
    const observer = new ResizeObserver(measure)
    observer.observe(frame)
    observer.observe(element)
    addEventListener("resize", measure)
    measure()
    onCleanup(() => {
      observer.disconnect()
      removeEventListener("resize", measure)
    })
  })

  // Makes room below the last line of the editor.
  createEffect(() => {
    const element = editor()
    if (!state.immersive || !element || box().width <= 0) return
    element.setAttribute("data-immersive-editor", "")
    element.style.setProperty("--qv-immersive-inset", `${layout().height + 2 * immersiveGap}px`)
    onCleanup(() => {
      element.removeAttribute("data-immersive-editor")
      element.style.removeProperty("--qv-immersive-inset")
    })
  })

  function style(): JSX.CSSProperties | undefined {
    if (!state.immersive) return undefined
    return {
      "--qv-immersive-left": `${box().left + (box().width - layout().width) / 2}px`,
      "--qv-immersive-bottom": `${box().bottom}px`,
      "--qv-immersive-width": `${layout().width || HIDDEN_WIDTH}px`,
      "--qv-immersive-height": `${layout().height}px`,
      "--qv-immersive-content-height": `${layout().expandedHeight - CHROME_HEIGHT}px`,
      visibility: box().width > 0 ? "visible" : "hidden"
    }
  }

  /** Returns a function that ends the registration, unless another element was registered since. */
  function register(newAnchor: ImmersiveAnchor) {
    setAnchor(newAnchor)
    return () => void setAnchor((current) => (current?.element === newAnchor.element ? undefined : current))
  }

  return {
    available,
    enabled: () => state.immersive,
    expanded: () => layout().expanded,
    enter,
    exit,
    toggle: () => (state.immersive ? exit() : enter()),
    layout,
    style,
    working,
    setWorking: (isWorking: boolean) => void setWorking(isWorking),
    collapse: () => setState({ immersiveCollapsed: true }),
    expand,
    setRoot: (element: HTMLElement | undefined) => void setRoot(element),
    register,
    resize: (wanted: number) =>
      void setHeight(Math.round(Math.min(layout().max, Math.max(immersiveMinHeight, wanted)))),
    rememberHeight: () => writeLocal(immersiveHeightKey, height())
  }
}

/** Returns the linked LaTeX project that is open in the active tab, or else the latest one. */
function immersiveDocument(linked: readonly SessionDocument[], active: WorkspaceTab | undefined) {
  const projects = linked.filter(({ module }) => module === "latex")
  return projects.find(({ id }) => active?.module === "latex" && id === active.targetID) ?? projects[0]
}

function readImmersiveHeight() {
  const stored = readLocal(immersiveHeightKey)
  return typeof stored === "number" ? stored : immersiveDefaultHeight
}

function boxWithin(root: HTMLElement, element: HTMLElement) {
  const outer = root.getBoundingClientRect()
  const { left, bottom, width, height } = element.getBoundingClientRect()
  return { left: left - outer.left, bottom: outer.bottom - bottom + immersiveGap, width, height }
}
