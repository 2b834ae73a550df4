// Changes and logs the requests of web pages.

import type { Session } from "electron"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import { write } from "#desktop/shell/log/log.ts"

const MAX_LOGGED = 12
const LOGGED_URLS = RESEARCH_SITES.cnki.domains.map((domain) => `*://*.${domain}/*`)

/** Downloads PDFs instead of showing them, so that they are saved in the project. */
export function downloadPdfs({ webRequest }: Session) {
  webRequest.onHeadersReceived({ urls: ["<all_urls>"], types: ["mainFrame"] }, ({ responseHeaders = {} }, answer) => {
    const headers = new Map(Object.entries(responseHeaders).map(([name, values]) => [name.toLowerCase(), [...values]]))
    const disposition = headers.get("content-disposition")?.[0] ?? ""
    const isShown =
      /^application\/pdf\b/i.test(headers.get("content-type")?.[0] ?? "") && !/^attachment\b/i.test(disposition)
    // Returning the headers, even unchanged, would destroy file names that are not encoded in UTF-8.
    if (!isShown) return answer({})
    // A name whose bytes Electron has already replaced would become the name of the file.
    const name = disposition.includes("\uFFFD") ? "" : disposition.replace(/^[^;]*/, "")
    headers.set("content-disposition", [`attachment${name}`])
    answer({ responseHeaders: Object.fromEntries(headers) })
  })
}

/**
 * Logs failed requests of CNKI, which are needed to diagnose its problems. Query strings are omitted: they can have
 * tokens.
 */
export function logRequestFailures({ webRequest }: Session) {
  let count = 0

  function log(message: string, { url, resourceType: type }: { url: string; resourceType: string }, details: object) {
    if (count++ >= MAX_LOGGED && type !== "mainFrame") return
    const { host, pathname: path } = new URL(url)
    write("research-browser", message, { host, path, type, ...details }, "warn")
  }

  webRequest.onErrorOccurred({ urls: LOGGED_URLS }, (details) =>
    log("request failed", details, { error: details.error })
  )
  webRequest.onCompleted({ urls: LOGGED_URLS }, (details) => {
    if (details.statusCode >= 400) log("HTTP failure", details, { status: details.statusCode })
  })
}
