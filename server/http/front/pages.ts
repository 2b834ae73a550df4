// Serves the pages of the application for all paths that are no routes.

import { existsSync } from "node:fs"
import { readdir, readFile } from "node:fs/promises"
import { join, relative } from "node:path"
import { Effect, Stream } from "effect"
import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { pageFileHeaders, pagePolicy } from "#common/network/page-file.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export type UiRoute = (request: HttpServerRequest.HttpServerRequest) => Answer
type Answer = Effect.Effect<HttpServerResponse.HttpServerResponse>

/** A release contains the built pages. Without a build, there are none. */
export const makeUiRoute = Effect.fnUntraced(function* (folder = join(import.meta.dirname, "renderer")) {
  const { disableEmbeddedWebUi, webUiUpstream } = yield* RuntimeFlags
  const hasFiles = !disableEmbeddedWebUi && existsSync(folder)
  const files = yield* Effect.cached(Effect.promise(() => listFiles(folder)))

  const uiRoute: UiRoute = ({ method, url, headers }) => {
    const [path = ""] = url.split("?", 1)
    // A page here would look like the response of a route that doesn't exist.
    if ((method !== "GET" && method !== "HEAD") || /^\/api(\/|$)/.test(path)) return Effect.succeed(notFound)
    if (hasFiles)
      return Effect.flatMap(files, (names) => servePageFile(folder, names, path.slice(1), url.slice(path.length)))
    if (webUiUpstream !== undefined) return forward(webUiUpstream, path, method, headers["accept"])
    return Effect.succeed(path === "/" ? noPages : notFound)
  }
  return uiRoute
})

/** Lists all files once. Only these names are appended to the folder, so no request can leave it. */
async function listFiles(folder: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  return new Set(paths.map((path) => withSlashes(relative(folder, path))))
}

function servePageFile(folder: string, names: ReadonlySet<string>, path: string, search: string): Answer {
  // All routes of the pages use index.html, but a missing asset of an older build is an error.
  const name = names.has(path) || path.startsWith("assets/") ? path : "index.html"
  if (!names.has(name)) return Effect.succeed(notFound)
  return Effect.tryPromise(() => readFile(join(folder, name))).pipe(
    Effect.map((bytes) => HttpServerResponse.uint8Array(bytes, withType(pageFileHeaders(name, search)))),
    Effect.catch((error) => Effect.as(Effect.logWarning(`cannot read the page file ${name}`, error), notFound))
  )
}

/** Forwards a request to another host. It gets only the path, and no credentials, cookies or query. */
const forward = Effect.fnUntraced(function* (upstream: URL, path: string, method: string, accept = "*/*") {
  const url = Object.assign(new URL(upstream), { pathname: path, search: "" })
  const { status, headers, body } = yield* Effect.promise((signal) =>
    fetchWithoutTimeout(url, { method, headers: { accept }, signal })
  )
  const type = headers.get("content-type") ?? "application/octet-stream"
  const passedHeaders = withType({
    "content-type": type.includes("text/html") ? "text/html" : type,
    "cache-control": headers.get("cache-control") ?? "no-cache",
    "content-security-policy": pagePolicy
  })
  const bytes = body === null ? Stream.empty : Stream.fromAsyncIterable(body, (cause) => cause)
  return HttpServerResponse.stream(Stream.ignore(bytes, { log: "Warn" }), { status, ...passedHeaders })
})

const withType = (headers: Record<string, string>) => ({ headers, contentType: headers["content-type"] })

const notFound = HttpServerResponse.empty({ status: 404 })

const noPages = HttpServerResponse.text(
  `<!doctype html><meta charset="utf-8"><title>Quorvel</title>
<p lang="zh-Hans">助手服务正在运行，但没有附带页面。要使用页面，请运行 <code>npm start</code>。
<p lang="en">The agent server is running, without pages. <code>npm start</code> has them; <a href="/doc">/doc</a> describes the API.`,
  withType(pageFileHeaders("index.html"))
)
