// Signs in to a cloud: shows its sign-in pages in a window until they have written the shared cookies.

import { BrowserWindow, type Session, type WebContents } from "electron"
import { isWebOrMailAddress } from "#common/network/web-address.ts"
import { openExternally } from "#desktop/shell/files/open.ts"
import { write } from "#desktop/shell/log/log.ts"
import { wireContextMenu } from "#desktop/shell/menu/context.ts"
import { isSignInAddress, WECHAT_ORIGIN, wechatSelfRedirect } from "#desktop/workbench/sign-in/bounds.ts"
import { ERROR_ABORTED } from "#desktop/workbench/view/embedded.ts"

interface HostedSignIn {
  partition: Session
  authOrigin: string
  /** Other allowed addresses, of the sign-in service and the products. */
  relatedURLs: readonly string[]
  parent: BrowserWindow
  /** Whether the cookies contain a complete session. */
  hasSession: () => Promise<boolean>
}

/** Returns false if the user has closed the window. Rejects if the pages can't be loaded. */
export async function showSignInWindow({ partition, authOrigin, relatedURLs, parent, hasSession }: HostedSignIn) {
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
  // Checks the cookies first in all cases: a page can write them and close itself or navigate right afterwards.
  const settle = (otherwise?: () => void) =>
    void hasSession().then((found) => (found ? outcome.resolve(true) : otherwise?.()), outcome.reject)
  const fail = (reason: string) => settle(() => outcome.reject(new Error(`The sign-in page failed: ${reason}`)))
  const checkCookies = () => settle()
  const close = () => window.isDestroyed() || window.destroy()

  const page = window.webContents
  restrictNavigation(page, [authOrigin, ...relatedURLs])
  wireContextMenu(window)
  page.on(
    "did-fail-load",
    (_event, code, reason, _url, isMainFrame) => isMainFrame && code !== ERROR_ABORTED && fail(reason)
  )
  page.on("render-process-gone", (_event, { reason }) => fail(reason))
  window.once("closed", () => settle(() => outcome.resolve(false)))
  parent.once("closed", close)
  partition.cookies.on("changed", checkCookies)
  // Changes requests instead of navigations, because the QR page is usually in a frame.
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
    partition.cookies.off("changed", checkCookies)
    parent.off("closed", close)
    close()
  }
}

/** Blocks other sites. The window has no address bar, so the user couldn't recognize a fake password form. */
function restrictNavigation(page: WebContents, allowed: readonly string[]) {
  page.setWindowOpenHandler(({ url }) => {
    if (isSignInAddress(url, allowed)) load(page, url)
    else openExternallyOrBlock(url)
    return { action: "deny" }
  })
  page.on("will-navigate", (event) => {
    if (isSignInAddress(event.url, allowed)) return
    event.preventDefault()
    openExternallyOrBlock(event.url)
  })
  page.on("will-redirect", (event) => {
    if (!event.isMainFrame || isSignInAddress(event.url, allowed)) return
    event.preventDefault()
    write("sign-in", "blocked a redirect", { origin: URL.parse(event.url)?.origin }, "warn")
  })
}

/** Opens web addresses in the user's browser, but no others: a web page must not open local files. */
function openExternallyOrBlock(url: string) {
  if (isWebOrMailAddress(url)) void openExternally(url)
  else write("sign-in", "blocked navigation", { scheme: URL.parse(url)?.protocol }, "warn")
}

/**
 * Loads a page. The error is not logged, because it contains the address, which can have a token. "did-fail-load"
 * handles the failure.
 */
function load(page: WebContents, url: string) {
  page.loadURL(url).catch(() => write("sign-in", "page not loaded", { origin: new URL(url).origin }, "warn"))
}
