// Lets code inside the server, such as plugins, call the server's own HTTP API.

import { authTokenFromCredentials } from "#common/client/client.ts"
import { Flag } from "#server/runtime/flag.ts"

interface Listener {
  readonly url: string
  readonly fetch: (request: Request) => Promise<Response>
}

let current: Listener | undefined

/** Calls the server directly, without a socket, credentials or a timeout. */
const fetch = (request: Request) =>
  current?.fetch(request) ?? Promise.reject(new Error("The agent server is not listening."))

export const OwnServer = {
  /** Sets the current listener. Returns a function that removes it, unless a later one has replaced it. */
  announce: (listener: Listener) => {
    current = listener
    return () => {
      if (current === listener) current = undefined
    }
  },
  /** The address of the current listener. */
  url: () => current?.url,
  fetch,
  /** `input` may be a path on this server. */
  request: (input: Request | string, init?: RequestInit) =>
    fetch(typeof input === "string" ? new Request(new URL(input, "http://localhost"), init) : input),
  /** The headers that requests to `url` need. */
  headers: () => {
    const { KESTRUNE_SERVER_USERNAME: username, KESTRUNE_SERVER_PASSWORD: password } = Flag
    return password ? { Authorization: `Basic ${authTokenFromCredentials({ username, password })}` } : undefined
  }
}
