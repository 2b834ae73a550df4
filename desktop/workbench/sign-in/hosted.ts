// Signing in to a cloud: its own pages, in a window without a bridge, until they have written the shared cookies.

import { BrowserWindow, type Session, type WebContents } from "electron"
import { openOutside } from "#desktop/shell/files/open.ts"
import { isWebAddress } from "#desktop/shell/files/target.ts"
import { write } from "#desktop/shell/log/log.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import { isWithinSignIn, WECHAT_ORIGIN, wechatSelfRedirect } from "#desktop/workbench/sign-in/bounds.ts"

interface HostedSignIn {
  partition: Session
  authOrigin: string
  /** The other addresses that the pages may pass through: the sign-in service's and the products'. */
  related: readonly string[]
  parent: BrowserWindow
  /** Whether the cookies hold a whole session. */
  hasSession: () => Promise<boolean>
}

/** Chromium's code for a load that was replaced or refused, not one that failed. */
const ABORTED = -3

/** True once the cookies are there, false when the user has closed the window. Rejects when the pages can't be shown. */
export async function hostedSignIn({ partition, authOrigin, related, parent, hasSession }: HostedSignIn) {
  if (await hasSession()) return true
  if (parent.isDestroyed()) return false
  const window = new BrowserWindow({
    parent,
    width: 520,
    height: 720,
    title: "Quorvel",
    autoHideMenuBar: true,
    webPreferences: { session: partition, contextIsolation: true, nodeIntegration: false, sandbox: true }
  })
  const outcome = Promise.withResolvers<boolean>()
  // Whatever has happened, the cookies are asked first: a page may write them and at once close itself or leave.
  const settle = (otherwise?: () => void) =>
    void hasSession().then((found) => (found ? outcome.resolve(true) : otherwise?.()), outcome.reject)
  const fail = (reason: string) => settle(() => outcome.reject(new Error(`The sign-in page failed: ${reason}`)))
  const look = () => settle()
  const close = () => window.isDestroyed() || window.destroy()

  const page = window.webContents
  keepInBounds(page, [authOrigin, ...related])
  wireContextMenu(window)
  page.on("did-fail-load", (_event, code, reason, _url, isMainFrame) => isMainFrame && code !== ABORTED && fail(reason))
  page.on("render-process-gone", (_event, { reason }) => fail(reason))
  window.once("closed", () => settle(() => outcome.resolve(false)))
  parent.once("closed", close)
  partition.cookies.on("changed", look)
  // As a rule for requests, because the QR page mostly stands in a frame.
  partition.webRequest.onBeforeRequest({ urls: [`${WECHAT_ORIGIN}/*`] }, ({ url }, answer) => {
    const redirectURL = wechatSelfRedirect(url)
    answer(redirectURL ? { redirectURL } : {})
  })
  load(page, `${authOrigin}/`)

  try {
    if (!(await outcome.promise)) return false
    await partition.cookies.flushStore()
    return true
  } finally {
    partition.webRequest.onBeforeRequest(null)
    partition.cookies.off("changed", look)
    parent.off("closed", close)
    close()
  }
}

/** The window has no address bar, so she could not tell a stranger's password form from the real one. */
function keepInBounds(page: WebContents, allowed: readonly string[]) {
  page.setWindowOpenHandler(({ url }) => {
    if (isWithinSignIn(url, allowed)) load(page, url)
    else leave(url)
    return { action: "deny" }
  })
  page.on("will-navigate", (event) => {
    if (isWithinSignIn(event.url, allowed)) return
    event.preventDefault()
    leave(event.url)
  })
  page.on("will-redirect", (event) => {
    if (!event.isMainFrame || isWithinSignIn(event.url, allowed)) return
    event.preventDefault()
    write("sign-in", "blocked a redirect", { origin: URL.parse(event.url)?.origin }, "warn")
  })
}

/** A page from the web may not have a file of this computer opened. */
function leave(url: string) {
  if (isWebAddress(url)) void openOutside(url)
  else write("sign-in", "blocked navigation", { scheme: URL.parse(url)?.protocol }, "warn")
}

/** The error itself names the address, whose query may hold a token. "did-fail-load" ends the sign-in. */
function load(page: WebContents, url: string) {
  page.loadURL(url).catch(() => write("sign-in", "page not loaded", { origin: new URL(url).origin }, "warn"))
}
