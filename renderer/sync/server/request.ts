import { authorization, type ServerEntry } from "#common/client/client.ts"
import { createTransport } from "#common/client/transport.ts"
import type { Fields } from "#common/client/url.ts"
import { isRecord } from "#common/json.ts"

export type Fetch = (request: Request) => Promise<Response>

/** Sends to any route of a server with its credentials, and with none of the first-generation client's hooks. */
export const transportFor = (server: ServerEntry, fetch?: Fetch) =>
  createTransport({ baseUrl: server.url, headers: authorization(server), ...(fetch && { fetch }) })

/** The JSON record that a route answers, if it does. Never rejects: for a probe, a failure is a finding. */
export async function readRecord(
  server: ServerEntry,
  url: string,
  { fetch, signal }: { fetch: Fetch | undefined; signal: AbortSignal }
): Promise<{ record?: Fields; error?: unknown }> {
  try {
    const result = await transportFor(server, fetch).request({ method: "GET", url, signal })
    if ("error" in result) return { error: result.error }
    const isJson = result.response.headers.get("content-type")?.includes("application/json")
    return isJson && isRecord(result.data) ? { record: result.data } : {}
  } catch (error) {
    return { error }
  }
}

/** The wait before a server that did not answer is tried again. */
export const backOffMs = (failures: number) => Math.min(250 * 2 ** failures, 10_000)
