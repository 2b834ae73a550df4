// What the main process and the process of the local services say to each other.

import type { LocalSession } from "../account/tokens.ts"

export interface Ports {
  http: number
  collaboration: number
}

export interface Settings {
  directory: string
  ports: Ports
}

export type Command = ({ type: "start" } & Settings) | { type: "sign-in" } | { type: "stop" }
export type Report = { type: "ready"; pid: number } | { type: "session"; session: LocalSession }
