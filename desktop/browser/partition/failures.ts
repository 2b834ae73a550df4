// CNKI fails in ways that only its requests explain, so these are in the log. Never the query, which may hold a token.

import type { Session } from "electron"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import { write } from "#desktop/shell/log/log.ts"

const MAX_LOGGED = 12
const urls = RESEARCH_SITES.cnki.domains.map((domain) => `*://*.${domain}/*`)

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
