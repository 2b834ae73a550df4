// Computes the reader's position from the layout of the list.

const readingLine = 100
const minJumpDistance = 40

export function scrollStateOf(root: Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">) {
  const range = root.scrollHeight - root.clientHeight
  const overflow = range > 1
  const distance = range - root.scrollTop
  return { overflow, bottom: !overflow || distance <= 2, jump: overflow && distance > minJumpDistance }
}

/** Returns the id of the user message whose turn is at the reading line, 100 pixels below the top. */
export function messageAtReadingLine(root: Element) {
  const view = root.getBoundingClientRect()
  const line = view.top + readingLine
  const rows = [...root.querySelectorAll<HTMLElement>("[data-message-id]")].map((element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return { id: element.dataset["messageId"], top, bottom }
  })
  const shown = rows.filter(({ top, bottom }) => bottom > view.top && top < view.bottom)
  const row =
    shown.find(({ top, bottom }) => top <= line && bottom >= line) ??
    shown.sort((a, b) => Math.abs(a.top - line) - Math.abs(b.top - line) || a.top - b.top)[0] ??
    rows.findLast(({ top }) => top <= line) ??
    rows[0]
  return row?.id
}

/** The scroll offset at which an element is right below the sticky title. */
export function scrollOffsetOf(root: Element, element: Element) {
  const title = root.querySelector("[data-session-title]")?.getBoundingClientRect().height ?? 0
  return Math.max(0, element.getBoundingClientRect().top - root.getBoundingClientRect().top + root.scrollTop - title)
}

/** Whether a wheel or touch movement scrolls the list, not a scroll area inside it. A positive `delta` scrolls down. */
export function scrollsList(root: Element, target: EventTarget | null, delta: number) {
  if (delta === 0) return false
  const nested = target instanceof Element ? target.closest("[data-scrollable]") : null
  if (!nested || nested === root) return true
  const room = delta < 0 ? nested.scrollTop : nested.scrollHeight - nested.clientHeight - nested.scrollTop
  return room < 1
}
