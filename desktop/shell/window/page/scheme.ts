// Serves the built pages on the app's private scheme.

import { isAbsolute, relative, resolve, sep } from "node:path"
import { pathToFileURL } from "node:url"
import { net, protocol } from "electron"
import { pageFileHeaders } from "#common/network/page-file.ts"
import { write } from "#desktop/shell/log/log.ts"
import { RENDERER_HOST, RENDERER_SCHEME } from "#desktop/shell/window/page/address.ts"

/** Allows the main process to read the call stack of an unresponsive page. */
export const DOCUMENT_POLICY = { "document-policy": "include-js-call-stacks-in-crash-reports" }

/** Must run before the app is ready. */
export function registerRendererScheme() {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, stream: true, codeCache: true }
  // Electron accepts this call only once, so all privileged schemes would have to be in this one
  // list.
  protocol.registerSchemesAsPrivileged([{ scheme: RENDERER_SCHEME, privileges }])
}

export function registerRendererProtocol(root: string) {
  // Handling a scheme twice throws. A later call therefore changes nothing, and the first root
  // stays in use.
  if (!protocol.isProtocolHandled(RENDERER_SCHEME)) protocol.handle(RENDERER_SCHEME, (request) => serve(root, request))
}

async function serve(root: string, { url, headers }: Request) {
  const { host, pathname, search } = new URL(url)
  if (host !== RENDERER_HOST) return notFound("rejected host", { url }, "warn")
  // The dot keeps the path relative, because `resolve` would drop the root before an absolute
  // path. With the root `/app`, `/a%20b.js` becomes `/app/a b.js`.
  const file = resolve(root, `.${decodeURIComponent(pathname)}`)
  const name = relative(root, file).replaceAll(sep, "/")
  // Decoding can bring back parent steps that the URL parser has left alone: `/..%2Fx` resolves to
  // a file beside the root, with the name `../x`. On Windows, the relative path to another drive
  // is absolute, hence the second check.
  if (name.startsWith("..") || isAbsolute(name)) return notFound("rejected path", { url, file }, "warn")

  try {
    const range = headers.get("range")
    const response = await net.fetch(pathToFileURL(file).href, range ? { headers: { range } } : {})
    const { status, statusText } = response
    // Error responses are passed on as they are, without the added headers.
    if (status >= 400) {
      write("protocol", "fetch failed", { url, file, status, statusText }, "error")
      return response
    }
    const addedHeaders = { ...pageFileHeaders(name, search), ...(/\.html$/i.test(name) && DOCUMENT_POLICY) }
    // The headers of a fetched response can't be changed, so a new one takes over its body.
    // Keeping the status matters for ranges, which are answered with 206.
    return new Response(response.body, {
      status,
      statusText,
      headers: { ...Object.fromEntries(response.headers), ...addedHeaders }
    })
  } catch (error) {
    return notFound("fetch error", { url, file, error }, "error")
  }
}

function notFound(reason: string, data: object, level: "warn" | "error") {
  write("protocol", reason, data, level)
  return new Response("Not found", { status: 404 })
}
