// The scroll state of the timeline, and navigation between messages. The page keeps one controller for all its
// sessions.

import { createComputed, createEffect, createMemo, createSignal, on } from "solid-js"
import { createAutoScroll } from "#renderer/kit/scroll/auto-scroll.ts"
import { createState } from "#renderer/kit/state.ts"
import { useSync } from "#renderer/sync/sync.ts"
import type { TimelineModel } from "#renderer/timeline/model/model.ts"
import { createFrameTask } from "#renderer/timeline/scroll/frame-task.ts"
import { type ScrolledList, useSessionHashScroll } from "#renderer/timeline/scroll/hash.ts"
import { createHistoryPaging } from "#renderer/timeline/scroll/history.ts"
import { messageAtReadingLine, scrollStateOf } from "#renderer/timeline/scroll/position.ts"

export type TimelineScroll = ReturnType<typeof createSessionTimelineScroll>

export function createSessionTimelineScroll({ model }: { model: TimelineModel }) {
  const sync = useSync()
  const [list, setList] = createSignal<ScrolledList>()
  const scroller = () => list()?.root
  const [scroll, updateScroll] = createState({ overflow: false, bottom: true, jump: false })
  // Follows the end even while no answer streams in, because rows get their real height only after rendering.
  const autoScroll = createAutoScroll({ working: () => true, overflowAnchor: "none" })
  /** The message that was navigated to. It counts as the reading position until the user scrolls. */
  let activeMessageID: string | undefined
  const setActiveMessage = (message: { id: string } | undefined) => void (activeMessageID = message?.id)

  const history = createHistoryPaging({ model, scroller, userScrolled: autoScroll.userScrolled })
  const hashScroll = useSessionHashScroll({
    model,
    list,
    autoScroll,
    history,
    setActiveMessage,
    current: () => activeMessageID
  })

  const measureTask = createFrameTask(() => {
    const root = scroller()
    if (root) updateScroll((draft) => Object.assign(draft, scrollStateOf(root)))
    history.loadIfDue()
  })

  function resumeScroll() {
    setActiveMessage(undefined)
    hashScroll.clearMessageHash()
    autoScroll.resume()
  }

  function navigateMessageByOffset(offset: number) {
    const messages = model.visibleUserMessages()
    const root = scroller()
    const current = activeMessageID ?? (root && messageAtReadingLine(root))
    const index = messages.findIndex(({ id }) => id === current)
    const target = (index < 0 ? messages.length : index) + offset
    const message = messages[target]
    if (message) hashScroll.scrollToMessage(message, "auto")
    else if (target === messages.length) resumeScroll()
  }

  /** Cancels a pending navigation when the user scrolls. */
  function markScrollGesture() {
    setActiveMessage(undefined)
    hashScroll.cancel()
  }

  function attach(next: ScrolledList) {
    setList(next)
    autoScroll.scrollRef(next.root)
    autoScroll.contentRef(next.content)
    autoScroll.resume()
    return () => {
      if (list() !== next) return
      setList(undefined)
      autoScroll.scrollRef(undefined)
    }
  }

  createComputed(on(model.sessionID, () => setActiveMessage(undefined)))
  // Opening a card at the bottom pauses auto-scroll. It resumes when the next answer begins.
  const isWorking = createMemo(() => sync().data.session_working(model.sessionID() ?? ""))
  createEffect(on(isWorking, (working) => working && scroll.bottom && autoScroll.resume()))

  return {
    scroll,
    scroller,
    resumeScroll,
    markScrollGesture,
    setActiveMessage,
    navigateMessageByOffset,
    scrollToMessage: hashScroll.scrollToMessage,
    /** Only the timeline component uses the rest. `attach` returns a function that detaches. */
    attach,
    autoScroll,
    history,
    scheduleScrollState: measureTask.schedule
  }
}
