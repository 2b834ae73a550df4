// Files that the user changes after the assistant has read them, on the real server.

import { appendFileSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/session.ts"
import { startServer, toldOf } from "#test/server.ts"
import { type Reply, startModel } from "#test/stand-in/model.ts"

const refused = /论文\.tex was changed in the meantime/

it.live("the assistant can't overwrite changes that the user has made since it read the file", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, files: { "论文.tex": "A\n" } })
    const filePath = join(server.project, "论文.tex")
    const type = (text: string) => appendFileSync(filePath, text)
    const read = () => readFileSync(filePath, "utf8")
    yield* Effect.promise(async () => {
      const look = { call: "read", with: { filePath } }
      const write = (content: string) => ({ call: "write", with: { filePath, content } })
      /** Runs a turn with these model replies, and returns the result of its last tool call. */
      const turn = async (session: Session, ...answers: readonly Reply[]) => {
        model.say(...answers, "done")
        await server.prompt(session, "Go on.")
        const parts = (await server.messages(session)).flatMap(({ parts }) => parts)
        return toldOf(parts.findLast((part) => part.type === "tool")?.state)
      }
      const session = await server.session()
      await turn(session, look)
      type("hers\n")
      assert.match(await turn(session, write("B\n")), refused)
      // Both calls are in one answer, so the write was decided before the result of the read was known.
      assert.match(await turn(session, [look, write("B\n")]), refused)
      assert.strictEqual(read(), "A\nhers\n")
      assert.match(await turn(session, write("B\nhers\n"), write("C\nhers\n")), /Wrote file/)

      type("more\n")
      const edit = { call: "edit", with: { filePath, oldString: "C", newString: "D" } }
      assert.match(await turn(session, edit, write("E\n")), refused)
      const lastLines = { call: "read", with: { filePath, offset: 2 } }
      assert.match(await turn(session, lastLines, write("E\nhers\nmore\n")), refused)
      assert.strictEqual(read(), "D\nhers\nmore\n")
      await server.crash()
      assert.match(await turn(session, write("E\n")), refused)
      const copy = await server.request<Session>("POST", `/session/${session.id}/fork`)
      assert.match(await turn(copy, write("E\n")), refused)
      // The subagent has not read the file in its own conversation.
      const task = { call: "task", with: { description: "Write", prompt: "Write E.", subagent_type: "general" } }
      await turn(session, task, write("E\n"))
      assert.strictEqual(read(), "D\nhers\nmore\n")
    })
  })
)
