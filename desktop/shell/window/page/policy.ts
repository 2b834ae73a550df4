// Restricts the permissions and the navigation of a main window's page.

import type { BeforeSendResponse, OnBeforeSendHeadersListenerDetails, Session, WebContents } from "electron"
import { confirmDownloadOverwrites } from "#desktop/shell/files/dialogs.ts"
import { openExternally } from "#desktop/shell/files/open.ts"
import { write } from "#desktop/shell/log/log.ts"
import {
  addressForLog,
  developmentOrigin,
  isAccountRenderer,
  isRendererUrl
} from "#desktop/shell/window/page/address.ts"
import { DOCUMENT_POLICY } from "#desktop/shell/window/page/scheme.ts"

const PERMISSIONS = new Set(["notifications", "clipboard-read", "clipboard-sanitized-write"])
const ALLOW_ALL_ORIGINS = { "Access-Control-Allow-Origin": "*" }

export function wireNavigationPolicy(page: WebContents) {
  page.setWindowOpenHandler(({ url }) => {
    openExternallyOrBlock(url)
    return { action: "deny" }
  })
  page.on("will-navigate", (event) => {
    if (isAccountRenderer(event.url)) return
    event.preventDefault()
    openExternallyOrBlock(event.url)
  })
}

/** Sets the handlers for all main windows, because a session has only one handler of each kind. */
export function wireSessionPolicy(session: Session, isMainPage: (page: WebContents) => boolean) {
  session.setPermissionRequestHandler((page, permission, answer, { requestingUrl }) =>
    answer(PERMISSIONS.has(permission) && isMainPage(page) && isRendererUrl(requestingUrl))
  )
  // The check for notifications doesn't specify a page.
  session.setPermissionCheckHandler(
    (page, permission, origin, { requestingUrl }) =>
      PERMISSIONS.has(permission) && (!page || isMainPage(page)) && [requestingUrl, origin].some(isRendererUrl)
  )

  confirmDownloadOverwrites(session)
  // With `always`, our own host adds the headers without calling the listener for every request. Electron ignores the
  // property.
  session.webRequest.onBeforeSendHeaders(Object.assign(allowAllOrigins, { always: ALLOW_ALL_ORIGINS }))
  // The handler of the app's own scheme sets this header itself.
  const origin = developmentOrigin()
  if (origin === undefined) return
  session.webRequest.onHeadersReceived({ urls: [`${origin}/*.html`] }, ({ responseHeaders }, answer) =>
    answer({ responseHeaders: { ...responseHeaders, ...DOCUMENT_POLICY } })
  )
}

function allowAllOrigins(
  { requestHeaders }: OnBeforeSendHeadersListenerDetails,
  answer: (response: BeforeSendResponse) => void
) {
  const others = Object.entries(requestHeaders).filter(([name]) => !/^access-control-allow-origin$/i.test(name))
  answer({ requestHeaders: { ...Object.fromEntries(others), ...ALLOW_ALL_ORIGINS } })
}

function openExternallyOrBlock(url: string) {
  // A relative link in an answer leads to an address of the app without a file behind it, from which there is no way
  // back.
  if (isRendererUrl(url)) write("window", "blocked navigation", { url: addressForLog(url) }, "warn")
  else void openExternally(url)
}
