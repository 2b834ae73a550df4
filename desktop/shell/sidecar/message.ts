// What the main process and the agent server's process say to each other.

import { isRecord } from "#common/json.ts"

export const USERNAME = "kestrune"

export interface StartCommand {
  type: "start"
  hostname: string
  port: number
  password: string
  userDataPath: string
  /** Secrets for the server's plugins. What a process is started with, every program of the user can read. */
  environment?: Record<string, string>
}

interface SerializedError {
  message: string
  stack?: string
  /** The system's code, such as "EADDRINUSE", where the failure has one among its causes. */
  code?: string
}

/** The system's proxy was switched on after the start. */
interface ProxyCommand {
  type: "proxy"
  address: string
}

export type SidecarCommand = StartCommand | ProxyCommand | { type: "stop" }
export type SidecarReport = { type: "ready" } | { type: "error"; error: SerializedError } | { type: "stopped" }

export function parseCommand(data: unknown): SidecarCommand | undefined {
  if (!isRecord(data)) return undefined
  const { type, hostname, port, password, userDataPath, environment, address } = data
  if (type === "stop") return { type }
  if (type === "proxy" && typeof address === "string") return { type, address }
  if (type !== "start" || typeof hostname !== "string" || typeof port !== "number") return undefined
  if (typeof password !== "string" || typeof userDataPath !== "string") return undefined
  const secrets = Object.entries(isRecord(environment) ? environment : {}).map(([name, value]) => [name, String(value)])
  return { type, hostname, port, password, userDataPath, environment: Object.fromEntries(secrets) }
}

export function serializeError(error: unknown): SerializedError {
  if (!(error instanceof Error)) return { message: String(error) }
  const code = systemCode(error)
  return { message: error.message, ...(error.stack && { stack: error.stack }), ...(code && { code }) }
}

function systemCode(error: unknown): string | undefined {
  if (!isRecord(error)) return undefined
  return typeof error["code"] === "string" ? error["code"] : systemCode(error["cause"])
}
