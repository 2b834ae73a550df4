// The area below a conversation, with the docks and the composer: what it shows, and the animation of its task list.

import { type Accessor, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { useSpring } from "#renderer/kit/spring.ts"
import { promptPreview } from "#renderer/prompt/state/parts.ts"
import type { PromptSession } from "#renderer/prompt/state/prompt-session.ts"
import type { SessionComposerState } from "#renderer/session/composer/composer-state.ts"
import { useSync } from "#renderer/sync/sync.ts"

export interface DockItem {
  id: string
  text: string
}

export interface FollowupDock {
  items: readonly DockItem[]
  sending: boolean
  /** The queue waits until the user sends an item. */
  paused: boolean
  /** The item whose last send failed. */
  failed: string | undefined
  onSend: (id: string) => unknown
  onEdit: (id: string) => unknown
}

export interface RevertDock {
  items: readonly DockItem[]
  restoring: boolean
  disabled: boolean
  /** Says why some files could not be restored to the revert point. */
  warning: string | undefined
  onRestore: (id: string) => unknown
}

interface RegionInput {
  state: SessionComposerState
  sessionKey: Accessor<string>
  sessionID: Accessor<string | undefined>
  prompt: Pick<PromptSession, "ready" | "current">
  /** The page is ready to show the composer. */
  ready: Accessor<boolean>
  centered: Accessor<boolean>
  todo: { collapsed: Accessor<boolean>; onToggle: () => void }
  followup: Accessor<FollowupDock | undefined>
  revert: Accessor<RevertDock | undefined>
  onResponseSubmit: () => void
  openParent: () => void
}

export type SessionComposerRegionController = ReturnType<typeof createSessionComposerRegionController>

const SETTLE_MS = 140

/** The prompt of each session as plain text, shown instead of the editor while the stored prompt loads. */
const handoffs = new Map<string, string>()
const setSessionHandoff = (sessionKey: string, { prompt }: { prompt: string }) =>
  void (prompt ? handoffs.set(sessionKey, prompt) : handoffs.delete(sessionKey))

export function createSessionComposerRegionController({
  sessionKey,
  prompt,
  ready: isPageReady,
  ...input
}: RegionInput) {
  const { state } = input
  const sync = useSync()
  const ready = createReadiness(sessionKey, isPageReady, state.dock)
  const [height, setDockBodyRef] = createHeight(320)

  const spring = useSpring(
    () => (ready() && state.dock() && !state.closing() ? 1 : 0),
    { visualDuration: 0.3, bounce: 0 },
    () => `${sessionKey()}\0${ready()}`
  )
  const dockProgress = () => Math.min(1, Math.max(0, spring()))
  const parentID = createMemo(() => sync().session.get(input.sessionID() ?? "")?.parentID)
  const child = () => parentID() !== undefined

  createEffect(() => prompt.ready() && setSessionHandoff(sessionKey(), { prompt: promptPreview(prompt.current()) }))

  return {
    ...input,
    parentID,
    child,
    /** In a subagent's session a notice stands here even while a request is open, with a link to the parent session. */
    showComposer: () => !state.blocked() || child(),
    handoffPrompt: () => handoffs.get(sessionKey()),
    promptReady: () => prompt.ready(),
    dock: () => (ready() && state.dock()) || dockProgress() > 0.001,
    dockProgress,
    dockHeight: () => Math.max(78, height()),
    lift: () => (input.revert()?.items.length ? 18 : 36 * dockProgress()),
    setDockBodyRef
  }
}

/** Never becomes false again. A task list makes it true at once, a loaded page after a short delay. */
function createReadiness(sessionKey: Accessor<string>, isPageReady: Accessor<boolean>, hasDock: Accessor<boolean>) {
  const [ready, setReady] = createSignal(untrack(() => isPageReady() || hasDock()))
  createEffect(
    on([sessionKey, isPageReady, hasDock], ([, page, dock]) => {
      if (dock) setReady(true)
      if (ready() || !page) return
      let timer: number | undefined
      const frame = requestAnimationFrame(() => (timer = setTimeout(() => setReady(true), SETTLE_MS)))
      onCleanup(() => {
        cancelAnimationFrame(frame)
        clearTimeout(timer)
      })
    })
  )
  return ready
}

function createHeight(initialHeight: number) {
  const [height, setHeight] = createSignal(initialHeight)
  const [element, setElement] = createSignal<HTMLElement>()
  createEffect(() => {
    const measuredElement = element()
    if (!measuredElement) return
    const measure = () => measuredElement.isConnected && setHeight(measuredElement.getBoundingClientRect().height)
    const observer = new ResizeObserver(measure)
    measure()
    observer.observe(measuredElement)
    onCleanup(() => observer.disconnect())
  })
  return [height, (next: HTMLElement) => void setElement(next)] as const
}
