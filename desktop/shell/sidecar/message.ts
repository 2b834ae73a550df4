// The messages between the main process and the agent server's process.

import { isRecord } from "#common/json.ts"
import type { DatabaseDamage } from "#common/node/sqlite-recovery.ts"

export const USERNAME = "kestrune"

export interface StartCommand {
  type: "start"
  hostname: string
  port: number
  password: string
  /** The origin of the window's pages, which is that of a development server in `npm run dev`. */
  pageOrigin: string
  userDataPath: string
  /**
   * Secrets for the server's plugins. They are sent as a message, because other programs can read a process's initial
   * environment.
   */
  environment?: Record<string, string>
}

interface SerializedError {
  message: string
  stack?: string
  /** The system's error code, such as "EADDRINUSE", if the error or one of its causes has one. */
  code?: string
}

/** Sent when the system's proxy is switched on after the start. */
interface ProxyCommand {
  type: "proxy"
  address: string
}

export type SidecarCommand = StartCommand | ProxyCommand | { type: "stop" }
export type SidecarReport =
  | { type: "ready" }
  | { type: "error"; error: SerializedError }
  | { type: "stopped" }
  | { type: "damaged"; damage: DatabaseDamage }

export function parseCommand(data: unknown): SidecarCommand | undefined {
  if (!isRecord(data)) return undefined
  const { type, hostname, port, password, pageOrigin, userDataPath, environment, address } = data
  if (type === "stop") return { type }
  if (type === "proxy" && typeof address === "string") return { type, address }
  if (type !== "start" || typeof hostname !== "string" || typeof port !== "number") return undefined
  if (typeof password !== "string" || typeof pageOrigin !== "string" || typeof userDataPath !== "string")
    return undefined
  const secrets = Object.entries(isRecord(environment) ? environment : {}).map(([name, value]) => [name, String(value)])
  return { type, hostname, port, password, pageOrigin, userDataPath, environment: Object.fromEntries(secrets) }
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
