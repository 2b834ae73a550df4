// How code that runs inside the server, such as a plugin, reaches the server's own HTTP API.

import { authTokenFromCredentials } from "#common/client/client.ts"
import { Flag } from "#server/runtime/flag.ts"

interface Listening {
  readonly url: string
  readonly fetch: (request: Request) => Promise<Response>
}

let current: Listening | undefined

/** Answers without a socket, credentials or a time limit. */
const fetch = (request: Request) =>
  current?.fetch(request) ?? Promise.reject(new Error("The agent server is not listening."))

export const OwnServer = {
  /** Makes a listener the current one, until it calls what it gets back or a later one takes its place. */
  announce: (listener: Listening) => {
    current = listener
    return () => {
      if (current === listener) current = undefined
    }
  },
  /** Where the current listener is. */
  url: () => current?.url,
  fetch,
  /** A text is a path on this server. */
  request: (input: Request | string, init?: RequestInit) =>
    fetch(typeof input === "string" ? new Request(new URL(input, "http://localhost"), init) : input),
  /** What a caller who comes by way of `url` has to send. */
  headers: () => {
    const { KESTRUNE_SERVER_USERNAME: username, KESTRUNE_SERVER_PASSWORD: password } = Flag
    return password ? { Authorization: `Basic ${authTokenFromCredentials({ username, password })}` } : undefined
  }
}
