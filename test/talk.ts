// A conversation with the real server and a scripted model, for tests that read like one.

import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import type { AssistantMessage, StoredMessage } from "#common/message.ts"
import type { Session } from "#common/session.ts"
import { type ServerOptions, startServer, type TestServer } from "#test/server.ts"
import { type ScriptedModel, startModel } from "#test/stand-in/model.ts"

interface Talk {
  readonly model: ScriptedModel
  readonly server: TestServer
  readonly session: Session
  /** Sends a request to a route of the session. */
  readonly post: (route: string, body?: unknown) => Promise<StoredMessage<AssistantMessage>>
}

export const talk = (options: Omit<ServerOptions, "model">, test: (talk: Talk) => Promise<void>) => () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, ...options })
    const session = yield* Effect.promise(() => server.session())
    // A turn doesn't wait long for them, and this machine may be busy.
    if (options.config?.mcp !== undefined) yield* Effect.promise(() => server.request("GET", "/mcp"))
    const post: Talk["post"] = (route, body) => server.request("POST", `/session/${session.id}/${route}`, body)
    yield* Effect.promise(() => test({ model, server, session, post }))
  })

/** The test's own time limit ends the wait. */
export async function until(condition: () => unknown) {
  while (!(await condition())) await sleep(10, undefined, { ref: false })
}

export const callsIn = (messages: readonly StoredMessage[]) =>
  messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"))

/** All that a request has told the model; by default the newest one. */
export const told = ({ requests }: ScriptedModel, index = -1) => JSON.stringify(requests.at(index)!.body.messages)

/** The status and the body with which a request was refused. */
export const refusal = (request: Promise<unknown>) => request.then(() => "accepted", String)
