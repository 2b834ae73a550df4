// The client of a second-generation server: one rule sends every row of the table of routes.

import type { ServerEntry } from "#common/client/client.ts"
import type { Fields } from "#common/client/url.ts"
import type { RequestOptions, ServerApi } from "#renderer/sync/server/api/api.ts"
import type { Location } from "#renderer/sync/server/api/records.ts"
import { routes } from "#renderer/sync/server/api/routes.ts"
import { type Fetch, transportFor } from "#renderer/sync/server/request.ts"

/** As with the other client, the cause of a refusal holds the `body` and the `status`. */
class ClientError extends Error {
  override readonly name = "ClientError"
  /** "Transport": no whole answer arrived. */
  readonly reason: "Transport" | "Status" | "Content"
  readonly _tag: string | undefined

  constructor(reason: ClientError["reason"], message: string, cause?: unknown, tag?: string) {
    super(message, { cause })
    this.reason = reason
    this._tag = tag
  }
}

type Input = Fields & { readonly location?: Location }

export function createV2Api(server: ServerEntry, fetch?: Fetch) {
  const transport = transportFor(server, fetch)

  async function send(route: string, input: Input = {}, options?: RequestOptions) {
    const [method = "", url = "", wrapper] = route.split(" ")
    const result = await transport.request({ method, url, ...place(method, url, input), ...options })
    options?.signal?.throwIfAborted()
    if ("error" in result) throw failure(`${method} ${url}`, result.error, result.response)
    if (result.response.headers.get("content-type")?.startsWith("text/html")) {
      throw new ClientError("Content", `Request is not supported by this server: ${method} ${url}`)
    }
    return wrapper ? (result.data as Fields)[wrapper] : result.data
  }

  const group = (table: object): object =>
    Object.fromEntries(
      Object.entries(table).map(([name, row]) => [name, typeof row === "string" ? send.bind(null, row) : group(row)])
    )
  return group(routes) as ServerApi
}

/** What the path does not name goes into the query of a read, and into the body of anything else. */
function place(method: string, url: string, input: Input) {
  const { location: given, directory, legacyParts: _legacyParts, ...fields } = input
  const location = { directory: given?.directory, workspace: given?.workspaceID }
  const rest = Object.entries(fields).filter(([name]) => !url.includes(`{${name}}`))
  if (method === "POST" || method === "PUT")
    return { path: fields, query: { location }, body: Object.fromEntries(rest) }
  // A query leaves null out, but "no parent" is a filter.
  const query = Object.fromEntries(rest.map(([name, value]) => [name, value === null ? "null" : value]))
  return { path: fields, query: { location, directory, ...query } }
}

function failure(call: string, error: unknown, response: Response | undefined) {
  if (error instanceof Error) return new ClientError("Transport", error.message, error)
  const { _tag, message }: { _tag?: string; message?: string } = typeof error === "object" && error ? error : {}
  const status = response?.status
  return new ClientError("Status", message || _tag || `${call} → ${status}`, { body: error, status }, _tag)
}
