// Copies the conversations of another server.

import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { generateID } from "#common/identifier.ts"
import type { Session } from "#common/records/session.ts"
import { twoServers, workspaceID } from "#test/two-servers.ts"

const partsOfBatch = 500

/** The time from connecting to a server with a conversation of this many events until all of them are stored here. */
export const catchUp = (count: number): Side =>
  Effect.gen(function* () {
    const { ask, askThere, follow } = yield* twoServers
    yield* Effect.promise(async () => {
      const { id: sessionID } = await askThere<Session>("POST", "/session", {})
      const messageID = generateID("message")
      const model = { providerID: "scripted", modelID: "m1" }
      const info = { id: messageID, sessionID, role: "user", time: { created: 1 }, agent: "build", model }
      const message = { type: "message.updated.1", data: { sessionID, info } }
      const part = () => {
        const part = { id: generateID("part"), sessionID, messageID, type: "text", text: "苍鹭立于浅水。".repeat(40) }
        return { type: "message.part.updated.1", data: { sessionID, part } }
      }
      // Numbers run from 1 to `count - 1`. With a count of 1200, the batches hold 500, 500 and 199
      // events.
      for (let seq = 1; seq < count;) {
        const length = Math.min(partsOfBatch, count - seq)
        // Number 1 is the message, since all parts after it refer to its ID. `seq++` has to stay
        // last in the object: the choice between message and part needs the number before it is
        // raised.
        const events = Array.from({ length }, () => ({
          id: generateID("event"),
          aggregateID: sessionID,
          ...(seq === 1 ? message : part()),
          seq: seq++
        }))
        await askThere("POST", "/sync/replay", { directory: "", events })
      }
    })
    // Filling the other server is preparation and happens once. A run times only `follow`.
    return Effect.promise(async () => {
      const start = performance.now()
      await follow()
      const elapsed = performance.now() - start
      // Removed after the clock has been read, so that the next run connects anew without this
      // work in its figure.
      await ask("DELETE", `/experimental/workspace/${workspaceID}`)
      return elapsed
    })
  })
