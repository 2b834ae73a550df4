// What becomes of the pages' requests.

import type { Session } from "electron"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import { write } from "#desktop/shell/log/log.ts"

const MAX_LOGGED = 12
const urls = RESEARCH_SITES.cnki.domains.map((domain) => `*://*.${domain}/*`)

/** A paper belongs into the project, and the tab may have nothing to show it with. */
export function savePapers({ webRequest }: Session) {
  webRequest.onHeadersReceived({ urls: ["<all_urls>"], types: ["mainFrame"] }, ({ responseHeaders = {} }, answer) => {
    const headers = new Map(Object.entries(responseHeaders).map(([name, values]) => [name.toLowerCase(), [...values]]))
    const disposition = headers.get("content-disposition")?.[0] ?? ""
    const isShown =
      /^application\/pdf\b/i.test(headers.get("content-type")?.[0] ?? "") && !/^attachment\b/i.test(disposition)
    // Whatever is sent back loses a name that is not written in UTF-8.
    if (!isShown) return answer({})
    headers.set("content-disposition", [`attachment${disposition.replace(/^[^;]*/, "")}`])
    answer({ responseHeaders: Object.fromEntries(headers) })
  })
}

/** CNKI fails in ways that only its requests explain. Their queries may hold a token, so they stay out of the log. */
export function logRequestFailures({ webRequest }: Session) {
  let count = 0

  function log(message: string, { url, resourceType: type }: { url: string; resourceType: string }, why: object) {
    if (count++ >= MAX_LOGGED && type !== "mainFrame") return
    const { host, pathname: path } = new URL(url)
    write("research-browser", message, { host, path, type, ...why }, "warn")
  }

  webRequest.onErrorOccurred({ urls }, (details) => log("request failed", details, { error: details.error }))
  webRequest.onCompleted({ urls }, (details) => {
    if (details.statusCode >= 400) log("HTTP failure", details, { status: details.statusCode })
  })
}
