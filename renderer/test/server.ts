// The real agent server for a test in the browser, with a scripted model behind it and a relay in front.

import { onTestFinished } from "vitest"
import { commands } from "vitest/browser"
import { createSdkForServer } from "#common/client/client.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { HttpConnection } from "#renderer/sync/server/connection.ts"

declare module "vitest/browser" {
  interface BrowserCommands {
    startBackend(options: object): Promise<{ id: string; url: string; directory: string }>
    callBackend<Answer>(id: string, action: string, input: unknown[]): Promise<Answer>
    stopBackend(id: string): Promise<void>
  }
}

export interface ServerOptions {
  /** Merged into a configuration with the model "scripted/m1" and all permissions. */
  config?: ConfigInfo
  /** Files in the project folder, by name. */
  files?: Record<string, string>
  password?: string
  /** Enables public pages for conversations. */
  hasShareService?: boolean
}

/** The same type as in test/stand-in/model.ts. At a `gate`, the model waits until the test opens it. */
type ReplyItem =
  | string
  | { thinking: string }
  | { call: string; with?: unknown }
  | { wait: number }
  | { usage: { input: number; output: number } }
  | { gate: string }
  | { error: string }
type Reply = Exclude<ReplyItem, { gate: string }> | ReplyItem[] | { status: number; body?: unknown }

interface RelayedRequest {
  status?: number
  method: string
  url: string
  authorization?: string
  isOpen: boolean
}

export type TestServer = Awaited<ReturnType<typeof startServer>>

/** Starts a server that is stopped when the test ends. */
export async function startServer({ password, ...options }: ServerOptions = {}) {
  const environment = password ? { KESTRUNE_SERVER_PASSWORD: password } : {}
  const { id, url, directory } = await commands.startBackend({ ...options, environment, cors: location.origin })
  onTestFinished(() => commands.stopBackend(id))
  const call = <Answer = void>(action: string, ...input: unknown[]) => commands.callBackend<Answer>(id, action, input)
  const connect = async () =>
    createSdkForServer({ server: { url: await call<string>("address"), password }, directory, throwOnError: true })
  const connection: HttpConnection = { type: "http", http: { url, password } }

  const server = {
    /** The page's connection, which goes through the relay. */
    connection,
    /** The project folder. Its name is Chinese. */
    directory,
    /** Another client in the same folder, which doesn't use the relay. */
    client: await connect(),
    model: {
      /** Each request of the server gets the next reply. */
      say: (...replies: Reply[]) => call("say", ...replies),
      open: (gate: string) => call("open", gate),
      requests: () => call<unknown[]>("modelRequests"),
      headers: () => call<Record<string, string>[]>("modelHeaders")
    },
    /** See test/stand-in/relay.ts. */
    relay: {
      requests: () => call<RelayedRequest[]>("requests"),
      cut: () => call("cut"),
      mend: () => call("mend"),
      freeze: () => call("freeze"),
      split: (bytes: number) => call("split", bytes)
    },
    /** Kills the server, and starts it again with the same folders. */
    async crash() {
      await call("crash")
      server.client = await connect()
    }
  }
  return server
}
