// Runs in every page. Tells the program of input, right clicks, zooming and focus, and keeps the browser's reactions away.

import type { PageNotice, Pointed } from "#desktop/host/page/contract.ts"

export default function watch(toMain: (text: string) => void) {
  const tell = (notice: PageNotice) => toMain(JSON.stringify(notice))

  // As in Electron, a page that has not come is empty. The browser would tell of it in a language of its own, and shine
  // white in a dark window.
  if (location.protocol === "chrome-error:" || location.href.startsWith("about:blank#page-")) {
    const nothing = new CSSStyleSheet()
    nothing.replaceSync(
      ":root { color-scheme: light dark; background: none !important; > * { display: none !important } }"
    )
    document.adoptedStyleSheets = [nothing]
  }

  afterPage("contextmenu", (event) => {
    event.preventDefault()
    tell({ kind: "context-menu", pointed: pointedAt(event) })
  })

  // Left to the browser, these would reload, print or zoom the whole window, or open one of the browser's own.
  afterPage("keydown", (event) => {
    const command = (event.ctrlKey || event.metaKey) && !event.altKey && /^[-+=0dfghjnoprstuw]$/i.test(event.key)
    if (command || /^F(1|3|5|7|12)$/.test(event.key)) event.preventDefault()
  })

  // A wheel listener that may cancel makes scrolling wait for the page, so there is one only while Control is held.
  const cancel = (event: WheelEvent) => event.ctrlKey && event.preventDefault()
  addEventListener(
    "keydown",
    (event) => event.key === "Control" && addEventListener("wheel", cancel, { passive: false }),
    true
  )
  addEventListener("keyup", (event) => event.ctrlKey || removeEventListener("wheel", cancel), true)
  addEventListener(
    "wheel",
    ({ ctrlKey, deltaY }) => ctrlKey && deltaY !== 0 && tell({ kind: "zoom", direction: deltaY < 0 ? "in" : "out" }),
    { passive: true }
  )

  // Typing and scrolling are told once a second at most, as they must not pay for it. A click gives a page the keys. The
  // event "focus" doesn't tell who has them: the protocol can let every page believe that it does.
  const inputs = [
    ["keydown", "keyDown", 1000],
    ["mousedown", "mouseDown", 0],
    ["wheel", "mouseWheel", 1000]
  ] as const
  for (const [name, type, pauseMs] of inputs) {
    let toldAt = -Infinity
    const hear = ({ isTrusted, timeStamp }: Event) => {
      if (!isTrusted || timeStamp - toldAt < pauseMs) return
      toldAt = timeStamp
      tell({ kind: "input", type })
    }
    addEventListener(name, hear, { capture: true, passive: true })
  }

  if (window !== top) return
  for (const name of ["focus", "blur"]) addEventListener(name, () => tell({ kind: "window" }))
  addEventListener("DOMContentLoaded", () => {
    const root = document.documentElement
    // Nothing tells that a window was moved, but afterwards the pointer comes back from the title bar.
    root.addEventListener("pointerenter", () => tell({ kind: "window" }))
    const tellLanguage = () => root.lang && tell({ kind: "language", tag: root.lang })
    new MutationObserver(tellLanguage).observe(root, { attributeFilter: ["lang"] })
    tellLanguage()
  })
}

/** Hears an event that none of the page's listeners has handled: one added during the capture comes after them all. */
function afterPage<Name extends "contextmenu" | "keydown">(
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

function pointedAt(event: MouseEvent): Pointed {
  const path = event.composedPath()
  // To be pasted into, a terminal puts its hidden field under the pointer while it hears the click.
  const under = document.elementFromPoint(event.clientX, event.clientY)
  const target = under instanceof HTMLTextAreaElement ? under : path[0]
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
    isEditable: field ? field.matches(":read-write") : target instanceof HTMLElement && target.isContentEditable
  }
}
