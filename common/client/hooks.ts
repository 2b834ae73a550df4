// Changes that every client of the agent server applies to its requests, responses and errors.

export const directoryHeader = "x-kestrune-directory"
export const workspaceHeader = "x-kestrune-workspace"

/**
 * Moves the directory and the workspace of a GET request from the headers to the query, so that its address says
 * everything.
 */
export function rewrite(request: Request) {
  if (request.method !== "GET" && request.method !== "HEAD") return request
  const folder = request.headers.get(directoryHeader)
  const parameters = Object.entries({
    directory: folder && decodeDirectory(folder),
    workspace: request.headers.get(workspaceHeader)
  }).flatMap(([name, value]) => (value ? [[name, value] as const] : []))
  if (parameters.length === 0) return request

  const url = new URL(request.url)
  for (const [name, value] of parameters) {
    for (const key of url.pathname.startsWith("/api/") ? [name, `location[${name}]`] : [name]) {
      if (!url.searchParams.has(key)) url.searchParams.set(key, value)
    }
  }
  const newRequest = new Request(url, request)
  newRequest.headers.delete(directoryHeader)
  newRequest.headers.delete(workspaceHeader)
  return newRequest
}

/**
 * The directory is percent-encoded, because headers can't contain Chinese. An unencoded name such as "100%" is returned
 * unchanged.
 */
export function decodeDirectory(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** For an unknown route, the server returns its web page, which is an error here. */
export function refuseHtml(response: Response) {
  if (response.headers.get("content-type") !== "text/html") return response
  throw new Error("Request is not supported by this version of Kestrune Server (Server responded with text/html)")
}

/** Makes calls reject with an Error that has the server's message. Its cause contains the `body` and the `status`. */
export function wrapClientError(
  error: unknown,
  response: Response | undefined,
  request: Request,
  options: { readonly throwOnError?: boolean }
) {
  if (options.throwOnError !== true || error instanceof Error) return error
  const cause = { body: error, ...(response !== undefined && { status: response.status }) }
  const status = response && [" →", response.status, response.statusText].filter(Boolean).join(" ")
  const call = `${request.method} ${request.url}${status ?? ""}`

  if (typeof error === "string" && error !== "") return new Error(error, { cause })
  if (typeof error === "object" && error !== null && Object.keys(error).length > 0) {
    const { data, message, name }: { data?: { message?: unknown }; message?: unknown; name?: unknown } = error
    const reported = [data?.message, message, name].find(
      (text): text is string => typeof text === "string" && text !== ""
    )
    return new Error(reported ?? call, { cause })
  }
  const missing = response === undefined ? "network error (no response)" : "(empty response body)"
  return new Error(`kestrune server ${call}: ${missing}`, { cause })
}
