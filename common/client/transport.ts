// Sends the requests of a client, and decodes the responses.

import { type EventStreamOptions, readEventStream } from "#common/client/event-stream.ts"
import { noTimeoutDispatcher } from "#common/client/no-timeout-dispatcher.ts"
import { buildUrl, type Fields } from "#common/client/url.ts"

/** Options of a client apply to all of its calls. Options of a call take precedence. */
export interface RequestOptions extends Omit<RequestInit, "method" | "body" | "headers"> {
  readonly baseUrl?: string
  readonly fetch?: (request: Request) => Promise<Response>
  readonly headers?: RequestInit["headers"] | Fields
  /** Rejects failed calls, instead of resolving them with an `error`. */
  readonly throwOnError?: boolean
}

interface Call extends RequestOptions, Omit<EventStreamOptions, "signal"> {
  readonly method: string
  /** The path of the route, with parameters in braces. */
  readonly url: string
  readonly path?: Fields
  readonly query?: Fields
  readonly body?: unknown
}

/** The hooks of each list run in order. Each one may return another value than it received. */
interface Hooks {
  readonly request: ((request: Request) => Request | Promise<Request>)[]
  readonly response: ((response: Response, request: Request) => Response | Promise<Response>)[]
  readonly error: ((error: unknown, response: Response | undefined, request: Request, call: Call) => unknown)[]
}

export type Transport = ReturnType<typeof createTransport>

export function createTransport(defaults: RequestOptions = {}) {
  const hooks: Hooks = { request: [], response: [], error: [] }

  const prepare = async (input: Call) => {
    const call = { ...defaults, ...input }
    const {
      baseUrl: _baseUrl,
      url: _url,
      path: _path,
      query: _query,
      fetch: send = fetchWithoutTimeout,
      ...init
    } = call
    const body = call.body === undefined ? null : JSON.stringify(call.body, bigIntegersAsText)
    const json = body === null ? undefined : { "content-type": "application/json" }
    const headers = mergeHeaders(json, defaults.headers, input.headers)
    let request = new Request(buildUrl(call), { redirect: "follow", ...init, headers, body })
    for (const hook of hooks.request) request = await hook(request)
    // The hooks' copy of the request is aborted only through the original, which Node may garbage-collect. So the
    // signal is attached again.
    if (call.signal) request = new Request(request, { signal: call.signal })
    return { call, request, send }
  }

  const request = async (input: Call) => {
    const { call, request, send } = await prepare(input)
    const fail = async (failure: unknown, response?: Response) => {
      let error = failure
      for (const hook of hooks.error) error = await hook(error, response, request, call)
      error ||= {}
      if (call.throwOnError === true) throw error
      return { error, request, ...(response !== undefined && { response }) }
    }

    let response: Response
    try {
      response = await send(request)
    } catch (failure) {
      return fail(failure)
    }
    for (const hook of hooks.response) response = await hook(response, request)
    try {
      if (response.ok) return { data: await decode(response), request, response }
    } catch (failure) {
      // The connection was broken or the call was aborted while the body was read.
      return fail(failure, response)
    }
    return fail(await response.text().then(jsonOrText, (failure: unknown) => failure), response)
  }

  const stream = async (input: Call) => {
    const { call, request, send } = await prepare(input)
    // Kept in a variable, because Node can abort a request only while it is referenced.
    let attempt = request
    const connect = (more: Fields) => {
      attempt = new Request(attempt, { headers: mergeHeaders(request.headers, more), signal: call.signal ?? null })
      return send(attempt)
    }
    return { stream: readEventStream(connect, call) }
  }

  return { hooks, request, stream }
}

/** Merges headers by name. Later values win, and null removes a header. */
export function mergeHeaders(...sources: readonly RequestOptions["headers"][]) {
  const merged = new Headers()
  for (const source of sources) {
    const isList = source instanceof Headers || Array.isArray(source)
    for (const [name, value] of isList ? new Headers(source) : Object.entries(source ?? {})) {
      if (value === null) merged.delete(name)
      else if (value !== undefined) merged.set(name, String(value))
    }
  }
  return merged
}

const bigIntegersAsText = (_key: string, value: unknown) => (typeof value === "bigint" ? value.toString() : value)

async function decode(response: Response): Promise<unknown> {
  const type = response.headers.get("content-type")?.replace(/;.*/s, "").trim().toLowerCase()
  // An empty text response is an empty text, such as the patch of a folder without changes.
  if (type?.startsWith("text/") && response.status !== 204) return response.text()
  if (response.status === 204 || response.headers.get("content-length") === "0") return {}
  if (type === undefined) return response.body
  if (type === "application/json" || type.endsWith("+json")) return response.json()
  if (type === "multipart/form-data") return response.formData()
  return /^(?:application|audio|image|video)\//.test(type) ? response.blob() : response.json()
}

function jsonOrText(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

const fetchWithoutTimeout = (request: Request) => fetch(request, { dispatcher: noTimeoutDispatcher } as object)
