// `net.request`: the older sibling of `net.fetch`, which the update client still uses.

import http from "node:http"
import https from "node:https"
import type { WebRequest } from "#desktop/host/session/web-request.ts"

type Options = http.RequestOptions & { redirect?: string; session?: { webRequest: WebRequest } }

/** Node's own request has the same events, except that it hands a redirect over as the answer that it is. */
export function request({ session, redirect: _, ...options }: Options) {
  const sent = (options.protocol === "http:" ? http : https).request(options)
  const { method, path, protocol } = sent
  const url = new URL(path, `${protocol}//${sent.getHeader("host")}`).href
  const details = { id: 0, url, method, resourceType: "other", referrer: "", timestamp: Date.now() } as const
  void session?.webRequest
    .ask("onBeforeRequest", details)
    .then(({ cancel }) => cancel && sent.destroy(new Error("net::ERR_BLOCKED_BY_CLIENT")))
  return sent
}
