// Forwards what the user does in a page: keys, context menus and zooming. Also forwards the page's console and
// permission requests.

import type { Protocol } from "devtools-protocol"
import { browser } from "#desktop/host/browser/browser.ts"
import { fromBrowserURL } from "#desktop/host/browser/scheme.ts"
import { type Page, pageScript } from "#desktop/host/contents/page.ts"
import { createEvent } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import type { PageNotice, PointerTarget } from "#desktop/host/page/contract.ts"
import type { Session } from "#desktop/host/session/session.ts"
import { languageOf } from "#desktop/host/window/frame.ts"

export type Viewer = {
  /** Returns the page's position in its window, and its zoom factor. */
  placement(): Electron.Point & { zoom: number }
  onFocus(wasClicked: boolean): void
  /** Whether the language of the page determines that of the frame's texts. This is so for the program's own page. */
  setsLanguage: boolean
}

export function watchUser(page: Page, viewer: Viewer): Promise<unknown> {
  const { owner, frame, channel } = page
  channel.on("Runtime.consoleAPICalled", (call) => owner.emit("console-message", consoleMessage(call)))
  channel.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception, lineNumber, url = "" } }) => {
    const message = `${text} ${exception?.description ?? ""}`
    owner.emit("console-message", createEvent({ level: "error", message, lineNumber, sourceId: fromBrowserURL(url) }))
  })

  let isFullScreen = false
  function setFullScreen(isEntered: boolean) {
    if (isFullScreen === isEntered) return
    isFullScreen = isEntered
    frame.emit("fullScreen", isEntered)
    owner.emit(isEntered ? "enter-html-full-screen" : "leave-html-full-screen", createEvent())
  }
  // The page can't report these ends of its full screen.
  for (const name of ["did-navigate", "render-process-gone"]) owner.on(name, () => setFullScreen(false))

  const handleNotice = (notice: PageNotice) => {
    switch (notice.kind) {
      case "key":
        return owner.emit("before-input-event", createEvent(), notice.key)
      case "input":
        if (/down$/i.test(notice.type)) viewer.onFocus(notice.type === "mouseDown")
        if (/^mouse(?!Wheel)/.test(notice.type)) owner.emit("before-mouse-event", createEvent(), { type: notice.type })
        return owner.emit("input-event", createEvent(), { type: notice.type })
      case "zoom":
        return owner.emit("zoom-changed", createEvent(), notice.direction)
      case "full-screen":
        return setFullScreen(notice.isEntered)
      case "language":
        return viewer.setsLanguage && frame.changeLook({ language: languageOf(notice.tag) })
      case "window":
        return frame.emit("changed")
      case "context-menu": {
        const { zoom, ...origin } = viewer.placement()
        const x = Math.round(notice.pointed.x * zoom)
        const y = Math.round(notice.pointed.y * zoom)
        if (notice.pointed.menuSourceType === "mouse") frame.pointer = { x: origin.x + x, y: origin.y + y }
        return owner.emit("context-menu", createEvent(), contextMenuParams({ ...notice.pointed, x, y }))
      }
    }
  }
  return Promise.all([
    page.bind("watch", "hostWatch", (payload) => handleNotice(JSON.parse(payload))),
    page.inject(`${pageScript("watch")}(hostWatch)`, "watch")
  ])
}

export function watchKeys(page: Page, preventableKeys: string[] | undefined): Promise<unknown> {
  return page.inject(`${pageScript("keys")}(hostWatch, ${JSON.stringify(preventableKeys)})`, "watch")
}

/** The browser doesn't ask for these permissions, so they are set whenever a page navigates to an origin. */
const presetPermissions: Record<string, Protocol.Browser.PermissionDescriptor> = {
  notifications: { name: "notifications" },
  "clipboard-read": { name: "clipboard-read" },
  "clipboard-sanitized-write": { name: "clipboard-write" }
}

export function setPermissionsOnNavigation({ channel, targetId }: Page, session: Session): void {
  channel.on("Page.frameStartedNavigating", ({ frameId, url }) => {
    // Insecure origins can't have these permissions.
    if (frameId !== targetId || !isSecure(url)) return
    const { origin } = new URL(url)
    for (const [name, permission] of Object.entries(presetPermissions)) {
      // Checked without the current page: a click there must not grant the permission to the next page, which would
      // keep it.
      const granted = session.checkPermission(null, name, fromBrowserURL(origin), fromBrowserURL(url))
      browser.root
        .send("Browser.setPermission", { origin, permission, setting: granted ? "granted" : "denied" })
        .catch(logFailure(`settle the permission "${name}"`))
    }
  })
}

const isSecure = (url: string) => /^https:|^http:\/\/(127\.|\[::1\]|([^/]+\.)?localhost[:/])/.test(url)

function consoleMessage({ type, args, stackTrace }: Protocol.Runtime.ConsoleAPICalledEvent) {
  const [caller] = stackTrace?.callFrames ?? []
  return createEvent({
    level: type === "warning" || type === "error" || type === "debug" ? type : "info",
    message: args.map((arg) => arg.description ?? String(arg.value)).join(" "),
    lineNumber: (caller?.lineNumber ?? -1) + 1,
    sourceId: fromBrowserURL(caller?.url ?? "")
  })
}

function contextMenuParams(pointed: PointerTarget): Partial<Electron.ContextMenuParams> {
  const { isEditable, selectionText, linkURL, srcURL } = pointed
  const selected = selectionText !== ""
  return {
    ...pointed,
    linkURL: fromBrowserURL(linkURL),
    srcURL: fromBrowserURL(srcURL),
    misspelledWord: "",
    dictionarySuggestions: [],
    editFlags: {
      canUndo: isEditable,
      canRedo: isEditable,
      canCut: isEditable && selected,
      canCopy: selected,
      canPaste: isEditable,
      canDelete: isEditable && selected,
      canSelectAll: true,
      canEditRichly: false
    }
  }
}
