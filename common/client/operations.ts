// Every operation of the agent server. `client.session.get` is the row `session.get`; a test holds the table against the routes.

import type { AgentInfo } from "#common/agent.ts"
import { inFolder, onServer } from "#common/client/operation.ts"
import type { StoredMessage } from "#common/message.ts"
import type { Session } from "#common/session.ts"

export const operations = {
  global: {
    health: onServer("GET", "/global/health").answers<{ readonly healthy: true; readonly version: string }>()
  },
  app: {
    log: inFolder("POST", "/log")
      .body<{
        readonly service: string
        readonly level: "debug" | "info" | "warn" | "error"
        readonly message: string
        readonly extra?: Readonly<Record<string, unknown>>
      }>("service", "level", "message", "extra")
      .answers<boolean>(),
    agents: inFolder("GET", "/agent").answers<ReadonlyArray<AgentInfo>>()
  },
  session: {
    list: inFolder("GET", "/session").answers<ReadonlyArray<Session>>(),
    get: inFolder("GET", "/session/{sessionID}").answers<Session>(),
    messages: inFolder("GET", "/session/{sessionID}/message")
      .query<{ readonly limit?: number; readonly before?: string }>("limit", "before")
      .answers<ReadonlyArray<StoredMessage>>()
  }
}
