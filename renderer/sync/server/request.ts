import { authorization, type ServerEntry } from "#common/client/client.ts"
import { createTransport } from "#common/client/transport.ts"
import type { Fields } from "#common/client/url.ts"
import { isRecord } from "#common/json.ts"

export type Fetch = (request: Request) => Promise<Response>

/** Creates a transport with the server's credentials, but without the hooks of the typed client. */
export const transportFor = (server: ServerEntry, fetch?: Fetch) =>
  createTransport({ baseUrl: server.url, headers: authorization(server), ...(fetch && { fetch }) })

/** Returns the JSON object in the response, if there is one. Never rejects, because a probe expects failures. */
export async function readRecord(
  server: ServerEntry,
  url: string,
  { fetch, signal }: { fetch: Fetch | undefined; signal: AbortSignal }
): Promise<{ record?: Fields; error?: unknown; status?: number | undefined }> {
  try {
    const result = await transportFor(server, fetch).request({ method: "GET", url, signal })
    if ("error" in result) return { error: result.error, status: result.response?.status }
    const isJson = result.response.headers.get("content-type")?.includes("application/json")
    return isJson && isRecord(result.data) ? { record: result.data } : {}
  } catch (error) {
    return { error }
  }
}

/** Returns the delay before the next retry. */
export const backOffMs = (failures: number) => Math.min(250 * 2 ** failures, 10_000)
