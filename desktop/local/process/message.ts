// What the main process and the process of the local services say to each other.

import type { LocalSession } from "#desktop/local/account/tokens.ts"

export interface Ports {
  http: number
  collaboration: number
}

export interface Settings {
  directory: string
  ports: Ports
}

export type Command =
  /** Not a restart: no page of this run of the app can have spoken to an earlier process. */
  ({ type: "start"; isRestart: boolean } & Settings) | { type: "sign-in" } | { type: "stop" }
export type Report = { type: "ready"; pid: number } | { type: "session"; session: LocalSession }
