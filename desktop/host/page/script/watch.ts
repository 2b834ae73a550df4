// Runs in every page. It reports input, context menus, zooming and focus to the program, and prevents the browser's own
// reactions.

import type { PageNotice, PointerTarget } from "#desktop/host/page/contract.ts"

declare global {
  /** See `drawUnseen`. */
  var ignoresFocus: boolean | undefined
}

export default function watch(toMain: (text: string) => void) {
  const notify = (notice: PageNotice) => toMain(JSON.stringify(notice))

  // These come before the page's own listeners, because they are added first.
  for (const name of ["focus", "blur"])
    addEventListener(name, (event) => globalThis.ignoresFocus && event.stopImmediatePropagation(), true)

  // As in Electron, a page that failed to load is empty. The browser's error page would be in another language, and
  // white in a dark window.
  if (location.protocol === "chrome-error:" || location.href.startsWith("about:blank#page-")) {
    const hidingSheet = new CSSStyleSheet()
    hidingSheet.replaceSync(
      ":root { color-scheme: light dark; background: none !important; > * { display: none !important } }"
    )
    document.adoptedStyleSheets = [hidingSheet]
  }

  listenAfterPage("contextmenu", (event) => {
    event.preventDefault()
    notify({ kind: "context-menu", pointed: pointerTargetOf(event) })
  })

  // The browser would otherwise reload, print or zoom the whole window, or open a window of its own.
  listenAfterPage("keydown", (event) => {
    const command = (event.ctrlKey || event.metaKey) && !event.altKey && /^[-+=0dfghjnoprstuw]$/i.test(event.key)
    if (command || /^F(1|3|5|7|12)$/.test(event.key)) event.preventDefault()
  })

  // A wheel listener that can cancel the event delays scrolling, so it is only added while Control is held.
  const cancel = (event: WheelEvent) => event.ctrlKey && event.preventDefault()
  addEventListener(
    "keydown",
    (event) => event.key === "Control" && addEventListener("wheel", cancel, { passive: false }),
    true
  )
  addEventListener("keyup", (event) => event.ctrlKey || removeEventListener("wheel", cancel), true)
  addEventListener(
    "wheel",
    ({ ctrlKey, deltaY }) => ctrlKey && deltaY !== 0 && notify({ kind: "zoom", direction: deltaY < 0 ? "in" : "out" }),
    { passive: true }
  )

  // Typing, scrolling and moving the mouse are reported at most once a second, because reports cost time. The "focus"
  // event isn't used, because the protocol can make several pages believe that they have the focus.
  const inputs = [
    ["keydown", "rawKeyDown", 1000],
    ["mousemove", "mouseMove", 1000],
    ["mousedown", "mouseDown", 0],
    ["wheel", "mouseWheel", 1000]
  ] as const
  for (const [name, type, pauseMs] of inputs) {
    let reportedAt = -Infinity
    const reportInput = ({ isTrusted, timeStamp }: Event) => {
      if (!isTrusted || timeStamp - reportedAt < pauseMs) return
      reportedAt = timeStamp
      notify({ kind: "input", type })
    }
    addEventListener(name, reportInput, { capture: true, passive: true })
  }

  if (window !== top) return
  document.addEventListener("fullscreenchange", () =>
    notify({ kind: "full-screen", isEntered: document.fullscreenElement !== null })
  )
  for (const name of ["focus", "blur"]) addEventListener(name, () => notify({ kind: "window" }))
  addEventListener("DOMContentLoaded", () => {
    const root = document.documentElement
    // There is no event for a moved window, but afterwards the pointer returns to the page from the title bar.
    root.addEventListener("pointerenter", () => notify({ kind: "window" }))
    const notifyLanguage = () => root.lang && notify({ kind: "language", tag: root.lang })
    new MutationObserver(notifyLanguage).observe(root, { attributeFilter: ["lang"] })
    notifyLanguage()
  })
}

/**
 * Handles an event after all listeners of the page, unless one of them has called `preventDefault`. It is added during
 * the capture phase, so that it is the last one.
 */
function listenAfterPage<Name extends "contextmenu" | "keydown">(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void
) {
  const last = (event: WindowEventMap[Name]) => event.isTrusted && !event.defaultPrevented && listener(event)
  const queueLast = () => {
    removeEventListener(name, last)
    addEventListener(name, last)
  }
  addEventListener(name, queueLast, true)
}

function pointerTargetOf(event: MouseEvent): PointerTarget {
  const path = event.composedPath()
  // During a right click, a terminal moves its hidden text field under the pointer, so that the user can paste into it.
  const elementAtPointer = document.elementFromPoint(event.clientX, event.clientY)
  const target = elementAtPointer instanceof HTMLTextAreaElement ? elementAtPointer : path[0]
  const link = path.find((node) => node instanceof HTMLAnchorElement)
  const media = target instanceof HTMLImageElement || target instanceof HTMLMediaElement ? target : undefined
  const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : undefined
  return {
    x: event.clientX,
    y: event.clientY,
    linkURL: link?.href ?? "",
    linkText: link?.textContent ?? "",
    srcURL: media?.currentSrc ?? "",
    altText: media instanceof HTMLImageElement ? media.alt : "",
    mediaType: !media
      ? "none"
      : media instanceof HTMLImageElement
        ? "image"
        : media instanceof HTMLVideoElement
          ? "video"
          : "audio",
    hasImageContents: media instanceof HTMLImageElement && media.naturalWidth > 0,
    selectionText: String(getSelection()),
    isEditable: field ? field.matches(":read-write") : target instanceof HTMLElement && target.isContentEditable,
    // The menu key counts as no button.
    menuSourceType: event.button === -1 ? "keyboard" : "mouse"
  }
}
