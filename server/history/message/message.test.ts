/*
 * Takes one conversation of two messages through changes that could leave its cached parts stale,
 * and reads it after each. The steps build on each other, since each expects the texts that the
 * previous ones left. A second SQLite connection to the same file plays the other server, so the
 * database has to be a file on disk.
 */
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect, Scope } from "effect"
import type { TextPart } from "#common/records/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { Database } from "#server/runtime/database/database.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { projectIn } from "#test/instance.ts"
import { question } from "#test/sample.ts"
import { folderWith } from "#test/tool.ts"

it.live(
  "reading a conversation again returns its latest state, also after a rollback and a change by another server",
  () => {
    const file = join(folderWith({}), "苍鹭.db")
    const services = LayerNode.compile(LayerNode.group([Session.node, MessageV2.node, Database.node]), [
      [Database.node, Database.at(file)]
    ])
    return Effect.gen(function* () {
      const { db } = yield* Database
      yield* db`INSERT INTO project (id, worktree, time_created, time_updated, sandboxes) VALUES ('p', '/论文', 0, 0, '[]')`
      const sessions = yield* Session
      const messages = yield* MessageV2
      const { id: sessionID } = yield* sessions.create()
      const part = (messageID: string, id: string, text: string): TextPart => ({
        id,
        sessionID,
        messageID,
        type: "text",
        text
      })
      // An effect, not a result: each `yield*` reads again and gives one string per message.
      const read = Effect.map(messages.filterCompacted(sessionID), (all) =>
        all.map(({ parts }) => parts.map((part) => (part.type === "text" ? part.text : "")).join())
      )
      for (const id of ["a", "b"]) {
        yield* sessions.addMessage({ info: question(id, sessionID), parts: [part(id, `${id}1`, `${id}一`)] })
      }
      assert.deepStrictEqual(yield* read, ["a一", "b一"])

      yield* sessions.updatePart(part("a", "a1", "a二"))
      assert.deepStrictEqual(yield* read, ["a二", "b一"])

      const undone = Effect.gen(function* () {
        yield* sessions.updatePart(part("b", "b1", "b三"))
        // The transaction sees its own write, but this read must not stay in the cache, because
        // the write is undone below.
        assert.deepStrictEqual(yield* read, ["a二", "b三"])
        return yield* Effect.fail("undone")
      })
      // The failure rolls the transaction back, and `Effect.flip` turns it into a success, so that
      // the test goes on.
      yield* Effect.flip(db.withTransaction(undone))
      assert.deepStrictEqual(yield* read, ["a二", "b一"])

      const other = new DatabaseSync(file)
      // This write publishes no event, so only `data_version` reveals it. Just b1 still holds 一:
      // a1 became a二, and b三 was undone.
      other.exec(`UPDATE part SET data = replace(data, '一', '四')`)
      other.close()
      assert.deepStrictEqual(yield* read, ["a二", "b四"])

      yield* sessions.removePart({ sessionID, messageID: "a", partID: "a1" })
      yield* sessions.removeMessage({ sessionID, messageID: "b" })
      yield* sessions.addMessage({ info: question("b", sessionID), parts: [] })
      // Joining no parts gives an empty string; stale entries would still show a二 or b四.
      assert.deepStrictEqual(yield* read, ["", ""])
    }).pipe(
      Effect.provide(services),
      Effect.provideService(InstanceRef, {
        directory: "/论文",
        worktree: "/论文",
        project: projectIn("/论文"),
        scope: Scope.makeUnsafe()
      })
    )
  }
)
