// Scrolls to the message in the address's hash or the one that another view has requested, and updates the hash.

import { useLocation, useNavigate } from "@solidjs/router"
import { type Accessor, createEffect, createMemo, createSignal, on } from "solid-js"
import type { AutoScroll } from "#renderer/kit/scroll/auto-scroll.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import type { TimelineModel } from "#renderer/timeline/model/model.ts"
import { createFrameTask } from "#renderer/timeline/scroll/frame-task.ts"
import type { HistoryPaging } from "#renderer/timeline/scroll/history.ts"
import { scrollOffsetOf } from "#renderer/timeline/scroll/position.ts"

/** The elements and functions of the mounted timeline. */
export interface ScrolledList {
  root: HTMLElement
  content: HTMLElement
  /** Renders the rows of a turn that is out of view. */
  reveal: (userMessageID: string) => void
}

const anchorPrefix = "message-"
/** Scrolls again for this many frames, because rows that are measured meanwhile can move the target. */
const seekFrames = 5

export const messageAnchor = (userMessageID: string) => anchorPrefix + userMessageID

export function useSessionHashScroll(input: {
  model: TimelineModel
  list: Accessor<ScrolledList | undefined>
  autoScroll: AutoScroll
  history: HistoryPaging
  current: () => string | undefined
  setActiveMessage: (message: { id: string }) => void
}) {
  const { model, list, autoScroll, history } = input
  const location = useLocation()
  const navigate = useNavigate()
  const layout = useLayout()
  const { sessionKey } = useSessionKey()
  // The leading `#` is dropped, so an address without a hash gives an empty string.
  const hash = createMemo(() => location.hash.slice(1))
  /** The message to scroll to. It may belong to a page that isn't loaded yet. */
  const [targetMessageID, setTargetMessageID] = createSignal<string>()
  // Only `scrollToElement` starts the task from outside, and it replaces this value first, so what
  // a cancelled seek left here is not used again.
  let scrollTarget: { elementID: string; behavior: ScrollBehavior; framesLeft: number } | undefined

  const scrollTask = createFrameTask(() => {
    const root = list()?.root
    if (!scrollTarget || !root) return
    const element = document.getElementById(scrollTarget.elementID)
    // The target's row may not be rendered yet. Such a frame scrolls nothing but still counts down
    // below.
    if (element && root.contains(element))
      autoScroll.navigate(() => scrollOffsetOf(root, element), scrollTarget.behavior)
    // With 5 frames the task runs up to 5 times: the count goes 4, 3, 2, 1, and at 0 it is not
    // scheduled again.
    if (--scrollTarget.framesLeft > 0) scrollTask.schedule()
  })

  function scrollToElement(elementID: string, behavior: ScrollBehavior) {
    scrollTarget = { elementID, behavior, framesLeft: seekFrames }
    scrollTask.schedule()
  }

  // The active message has to be set before the hash changes, since the effect below recognises a
  // hash written here by comparing it with `input.current()`; otherwise it would cancel this very
  // seek. Pausing keeps auto-scroll from pulling the view back to the end, and `reveal` has the
  // row rendered so that its element can be found.
  function scrollToMessage(message: { id: string }, behavior: ScrollBehavior = "smooth") {
    const anchor = messageAnchor(message.id)
    setTargetMessageID(undefined)
    input.setActiveMessage(message)
    autoScroll.pause()
    list()?.reveal(message.id)
    scrollToElement(anchor, behavior)
    replaceHash(anchor)
  }

  // An empty `next` removes the hash along with its `#`. The entry is replaced, so moving between
  // messages adds nothing to the back history, and the router is told not to scroll itself.
  function replaceHash(next: string) {
    if (hash() === next) return
    navigate(location.pathname + location.search + (next && `#${next}`), { replace: true, scroll: false })
  }

  function cancel() {
    scrollTask.cancel()
    setTargetMessageID(undefined)
  }

  function clearMessageHash() {
    cancel()
    layout.pendingMessage.consume(sessionKey())
    replaceHash("")
  }

  createEffect(
    on([list, hash], ([mounted, hash], previous) => {
      const isOpening = mounted !== previous?.[0]
      const messageIDInHash = hash.startsWith(anchorPrefix) ? hash.slice(anchorPrefix.length) : undefined
      // `scrollToMessage` has written this hash itself.
      if (!isOpening && messageIDInHash && messageIDInHash === input.current()) return
      cancel()
      if (!mounted) return
      // A requested message wins over the hash, but it is consumed only when a list is mounted,
      // not when just the hash changes.
      const target = (isOpening && layout.pendingMessage.consume(sessionKey())) || messageIDInHash
      history.forgetFailure()
      if (target) setTargetMessageID(target)
      else if (hash && document.getElementById(hash)) scrollToElement(hash, "auto")
      else autoScroll.resume()
    })
  )

  const isLoaded = createMemo(
    () => targetMessageID() !== undefined && model.userMessages().some(({ id }) => id === targetMessageID())
  )
  // A page that has loaded turns `canLoad` from false to true again while more remain, which
  // reruns this and requests the next one until the message is found. A message that is loaded but
  // not visible ends the search without scrolling.
  createEffect(
    on([targetMessageID, isLoaded, history.canLoad], ([id, loaded, canLoad]) => {
      if (!id) return
      const message = model.visibleUserMessages().find((message) => message.id === id)
      if (message) scrollToMessage(message, "auto")
      else if (!loaded && canLoad) void history.loadOlder()
    })
  )

  window.history.scrollRestoration = "manual"
  return { scrollToMessage, clearMessageHash, cancel }
}
