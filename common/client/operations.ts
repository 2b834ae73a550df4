// Every operation of the agent server. `client.session.get` is the row `session.get`; a test holds the table against the routes.

import type { AgentInfo } from "#common/agent.ts"
import type { AuthInfo } from "#common/auth.ts"
import { inFolder, onServer } from "#common/client/operation.ts"
import type { GlobalStreamItem } from "#common/event.ts"
import type { StoredMessage } from "#common/message.ts"
import type { Pty, PtyCreateInput, PtyUpdateInput } from "#common/pty.ts"
import type { Session } from "#common/session.ts"
import type { ShellItem } from "#common/shell.ts"

export const operations = {
  global: {
    health: onServer("GET", "/global/health").answers<{ readonly healthy: true; readonly version: string }>(),
    event: onServer("GET", "/global/event").streams<GlobalStreamItem>(),
    dispose: onServer("POST", "/global/dispose").answers<boolean>()
  },
  auth: {
    set: onServer("PUT", "/auth/{providerID}").wholeBody<{ readonly auth: AuthInfo }>("auth").answers<boolean>()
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
  pty: {
    shells: inFolder("GET", "/pty/shells").answers<ReadonlyArray<ShellItem>>(),
    list: inFolder("GET", "/pty").answers<ReadonlyArray<Pty>>(),
    create: inFolder("POST", "/pty").body<PtyCreateInput>("command", "args", "cwd", "title", "env").answers<Pty>(),
    get: inFolder("GET", "/pty/{ptyID}").answers<Pty>(),
    update: inFolder("PUT", "/pty/{ptyID}").body<PtyUpdateInput>("title", "size").answers<Pty>(),
    remove: inFolder("DELETE", "/pty/{ptyID}").answers<boolean>(),
    connectToken: inFolder("POST", "/pty/{ptyID}/connect-token").answers<{ readonly ticket: string }>(),
    connect: inFolder("GET", "/pty/{ptyID}/connect")
      .query<{ readonly cursor?: string; readonly ticket?: string }>("cursor", "ticket")
      .answers<boolean>()
  },
  session: {
    list: inFolder("GET", "/session").answers<ReadonlyArray<Session>>(),
    get: inFolder("GET", "/session/{sessionID}").answers<Session>(),
    messages: inFolder("GET", "/session/{sessionID}/message")
      .query<{ readonly limit?: number; readonly before?: string }>("limit", "before")
      .answers<ReadonlyArray<StoredMessage>>()
  }
}
