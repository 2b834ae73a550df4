// The requests for one pseudo-terminal on a server of either generation: ticket, socket, state and size.

import { authTokenFromCredentials } from "#common/client/client.ts"
import type { DirectorySDK } from "#renderer/sync/sdk.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"
import type { Remote } from "#renderer/terminal/connection/connection.ts"
import type { Size } from "#renderer/terminal/connection/size.ts"
import { isMissingTerminal } from "#renderer/terminal/list/terminal-list.ts"

interface Address {
  protocol: Protocol
  server: ServerConnection
  id: string
  directory: string
  cursor: number
  ticket?: string | undefined
}

/** A request that is never answered must not stop the retries. */
const ANSWER_MS = 15_000

export function createRemote(sdk: DirectorySDK, server: ServerConnection, id: string) {
  const { directory } = sdk
  const terminal = { ptyID: id, location: { directory } }
  const timeoutOptions = () => ({ signal: AbortSignal.timeout(ANSWER_MS) })

  const dial: Remote["dial"] = async (cursor) => {
    const protocol = await sdk.protocol
    try {
      const ticket = protocol === "v1" ? await connectToken() : undefined
      const url = terminalWebSocketURL({ protocol, server, id, directory, cursor, ticket })
      return () => Object.assign(new WebSocket(url), { binaryType: "arraybuffer" })
    } catch (error) {
      return toMissingStatus(error)
    }
  }

  /** Returns undefined if the server has no such route. */
  async function connectToken() {
    try {
      const headers = { "x-kestrune-ticket": "1" }
      const { data } = await sdk.client.pty.connectToken({ ptyID: id }, { headers, ...timeoutOptions() })
      if (!data.ticket) throw new Error("The server's answer holds no ticket")
      return data.ticket
    } catch (error) {
      if (lacksRoute(error)) return undefined
      throw error
    }
  }

  // Asks for the list, as the browser would log an error for a request about a missing terminal.
  const probe: Remote["probe"] = async () => {
    const { data } = await sdk.api.pty.list({ location: terminal.location }, timeoutOptions())
    return data.find((listed) => listed.id === id)?.status ?? "missing"
  }

  // A missing terminal is reported by its connection.
  const resize = (size: Size) => sdk.api.pty.update({ ...terminal, size }).catch(toMissingStatus)

  return { dial, probe, resize }
}

export function terminalWebSocketURL({ protocol, server, id, directory, cursor, ticket }: Address) {
  const base = server.http.url.replace(/\/+$/, "")
  const url = new URL(`${base}${protocol === "v1" ? "" : "/api"}/pty/${encodeURIComponent(id)}/connect`, location.href)
  const { username, password } = server.http
  // The browser adds the credentials that it remembers, but only for the page's own server.
  const needsPassword = url.origin !== location.origin || (server.type === "http" && server.authToken)
  url.protocol = url.protocol === "https:" ? "wss:" : "ws:"
  url.searchParams.set(protocol === "v1" ? "directory" : "location[directory]", directory)
  url.searchParams.set("cursor", String(cursor))
  if (ticket) url.searchParams.set("ticket", ticket)
  else if (protocol === "v1" && password && needsPassword) {
    url.searchParams.set("auth_token", authTokenFromCredentials({ username, password }))
  }
  url.searchParams.set("receipts", "1")
  return url
}

function toMissingStatus(error: unknown) {
  if (isMissingTerminal(error)) return "missing" as const
  throw error
}

function lacksRoute(error: unknown) {
  if (error instanceof Error && error.message.includes("Request is not supported")) return true
  const status = serverErrorStatus(error)
  return (status === 404 || status === 405) && !isMissingTerminal(error)
}
