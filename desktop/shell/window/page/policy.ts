// What a main window's page may do, and where it may go.

import type { BeforeSendResponse, OnBeforeSendHeadersListenerDetails, Session, WebContents } from "electron"
import { openOutside } from "#desktop/shell/files/open.ts"
import { askBeforeDownloadsReplace } from "#desktop/shell/files/save.ts"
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
    leave(url)
    return { action: "deny" }
  })
  page.on("will-navigate", (event) => {
    if (isAccountRenderer(event.url)) return
    event.preventDefault()
    leave(event.url)
  })
}

/** A session has one handler of each kind, so these serve all main windows. */
export function wireSessionPolicy(session: Session, isMainPage: (page: WebContents) => boolean) {
  session.setPermissionRequestHandler((page, permission, answer, { requestingUrl }) =>
    answer(PERMISSIONS.has(permission) && isMainPage(page) && isRendererUrl(requestingUrl))
  )
  // The check for notifications names no page.
  session.setPermissionCheckHandler(
    (page, permission, origin, { requestingUrl }) =>
      PERMISSIONS.has(permission) && (!page || isMainPage(page)) && [requestingUrl, origin].some(isRendererUrl)
  )

  askBeforeDownloadsReplace(session)
  // A host that finds `always` adds the headers by itself, and holds no request up to ask.
  session.webRequest.onBeforeSendHeaders(Object.assign(allowAllOrigins, { always: ALLOW_ALL_ORIGINS }))
  // The scheme's handler sets this header itself.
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

function leave(url: string) {
  // A relative link in an answer leads to an address of ours with no file behind it, and no way back.
  if (isRendererUrl(url)) write("window", "blocked navigation", { url: addressForLog(url) }, "warn")
  else void openOutside(url)
}
