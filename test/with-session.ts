// Runs a test with the real server, a scripted model and one session.

import { setTimeout as sleep } from "node:timers/promises"
import type { AssistantMessage, StoredMessage } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import { type ServerOptions, type TestServer, withServer } from "#test/server.ts"
import type { ScriptedModel } from "#test/stand-in/model.ts"

interface SessionContext {
  readonly model: ScriptedModel
  readonly server: TestServer
  readonly session: Session
  /** Posts to a route of the session. */
  readonly post: (route: string, body?: unknown) => Promise<StoredMessage<AssistantMessage>>
}

export const withSession =
  (options: Omit<ServerOptions, "model">, test: (context: SessionContext) => Promise<void>) => () =>
    withServer(options, async (server, model) => {
      const session = await server.session()
      // A turn waits only briefly for MCP servers to connect, so wait for them here.
      if (options.config?.mcp !== undefined) await server.request("GET", "/mcp")
      const post: SessionContext["post"] = (route, body) =>
        server.request("POST", `/session/${session.id}/${route}`, body)
      await test({ model, server, session, post })
    })

/** Waits for a condition. Only the test's own timeout limits the wait. */
export async function until(condition: () => unknown) {
  while (!(await condition())) await sleep(10, undefined, { ref: false })
}

export const callsIn = (messages: readonly StoredMessage[]) =>
  messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"))

/** All messages of a request to the model, as JSON. By default those of the latest request. */
export const sentMessages = ({ requests }: ScriptedModel, index = -1) =>
  JSON.stringify(requests.at(index)!.body.messages)

/** The status and body of a refused request. */
export const failureOf = (request: Promise<unknown>) => request.then(() => "accepted", String)
