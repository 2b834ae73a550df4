// Files that the assistant replaces without knowing what they contain now, on the real server.

import { appendFileSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { pathToFileURL } from "node:url"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/records/session.ts"
import { startServer, toolResultText } from "#test/server.ts"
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
        return toolResultText(parts.findLast((part) => part.type === "tool")?.state)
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
      const partlyRead = /论文\.tex has 3 lines, and line 1 is not in this conversation/
      assert.match(await turn(session, lastLines, write("E\nhers\nmore\n")), partlyRead)
      assert.strictEqual(read(), "D\nhers\nmore\n")
      await server.crash()
      assert.match(await turn(session, write("E\n")), partlyRead)
      const copy = await server.request<Session>("POST", `/session/${session.id}/fork`)
      assert.match(await turn(copy, write("E\n")), partlyRead)
      // The subagent has not read the file in its own conversation.
      const task = { call: "task", with: { description: "Write", prompt: "Write E.", subagent_type: "general" } }
      await turn(session, task, write("E\n"))
      assert.strictEqual(read(), "D\nhers\nmore\n")
    })
  })
)

it.live("an edit tells the assistant once which other lines the user has changed since it read the file", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, files: { "论文.md": "引言\n方法\n结果\n讨论\n" } })
    const filePath = join(server.project, "论文.md")
    const rewrite = (from: string, to: string) => writeFileSync(filePath, read().replace(from, to))
    const read = () => readFileSync(filePath, "utf8")
    const edit = (oldString: string) => ({ call: "edit", with: { filePath, oldString, newString: `新${oldString}` } })
    yield* Effect.promise(async () => {
      const session = await server.session()
      const turn = async (...calls: readonly Reply[]) => {
        model.say(...calls, "done")
        await server.prompt(session, "Go on.")
        const parts = (await server.messages(session)).flatMap(({ parts }) => parts)
        return toolResultText(parts.findLast((part) => part.type === "tool")?.state)
      }
      await turn({ call: "read", with: { filePath } })
      rewrite("引言", "绪论\n背景")
      await server.crash()
      assert.match(
        await turn(edit("结果")),
        /Edit applied.*\n\n.*论文\.md was also changed.*: lines 1 to 2 are different/
      )
      assert.strictEqual(await turn(edit("讨论")), "Edit applied successfully.")
      rewrite("方法", "材料")
      assert.match(await turn(edit("绪论")), /: line 3 is different/)
      rewrite("背景", "现状")
      const page = { call: "read", with: { filePath, offset: 2, limit: 1 } }
      assert.strictEqual(await turn(page, edit("绪论")), "Edit applied successfully.")
      // In Chinese, a paragraph is one line.
      rewrite("材料", "材料共132例")
      assert.match(await turn(edit("材料")), /: line 3 is different/)
      // Without the assistant's edit, the file is as it was when it was read.
      await turn({ call: "read", with: { filePath } }, edit("讨论"))
      rewrite("新新讨论", "新讨论")
      assert.match(await turn(edit("结果")), /: line 5 is different/)
      // Only the last versions can still be compared, so the database doesn't grow with each edit.
      using database = new DatabaseSync(join(server.data, "kestrune.db"), { readOnly: true })
      assert.lengthOf(database.prepare("SELECT 1 FROM known_file WHERE line_hashes IS NOT NULL").all(), 2)
    })
  })
)

it.live("the assistant replaces a file only if all of its text is in the conversation", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const notes = Array.from({ length: 3000 }, (_, index) => `第 ${index + 1} 条\n`).join("")
    const server = yield* startServer({
      model: model.url,
      config: { compaction: { tail_turns: 1 } },
      files: { "笔记.md": notes, "论文.md": `${"鹭".repeat(2500)}\n苍鹭\n`, "空.md": "\n", "附件.md": "白鹭\n" }
    })
    const path = (name: string) => ({ filePath: join(server.project, name) })
    const look = (name: string, page = {}) => ({ call: "read", with: { ...path(name), ...page } })
    const write = (name: string, content = "新\n") => ({ call: "write", with: { ...path(name), content } })
    const edit = (name: string) => ({ call: "edit", with: { ...path(name), oldString: "新", newString: "旧" } })
    /** Runs a turn with these tool calls, and returns the result of the last one. */
    const turn = async (session: Session, calls: readonly Reply[], files: readonly string[] = []) => {
      model.say(...calls, "done")
      const attached = files.map((name) => ({
        type: "file",
        mime: "text/plain",
        url: pathToFileURL(path(name).filePath).href
      }))
      await server.request("POST", `/session/${session.id}/message`, {
        parts: [{ type: "text", text: "Go on." }, ...attached]
      })
      const parts = (await server.messages(session)).flatMap(({ parts }) => parts)
      return toolResultText(parts.findLast((part) => part.type === "tool")?.state)
    }
    yield* Effect.promise(async () => {
      const session = await server.session()
      assert.match(await turn(session, [write("笔记.md")]), /has 3000 lines, and lines 1 to 3000 are not/)
      assert.match(await turn(session, [look("笔记.md"), write("笔记.md")]), /and lines 2001 to 3000 are not/)
      assert.strictEqual(readFileSync(path("笔记.md").filePath, "utf8"), notes)
      const rest = look("笔记.md", { offset: 2001 })
      assert.match(await turn(session, [rest, write("笔记.md"), edit("笔记.md"), write("笔记.md")]), /Wrote file/)

      assert.match(await turn(session, [look("论文.md"), write("论文.md")]), /has 2 lines, and line 1 is not/)
      const alone = look("论文.md", { offset: 1, limit: 1 })
      assert.match(await turn(session, [alone, write("论文.md")]), /Wrote file/)
      assert.match(await turn(session, [write("空.md")]), /Wrote file/)

      await turn(session, [look("附件.md")])
      const copy = await server.request<Session>("POST", `/session/${session.id}/fork`)
      model.say("Summary.")
      await server.request("POST", `/session/${session.id}/summarize`, { providerID: "scripted", modelID: "m1" })
      // The summary has left the last turn as it was.
      assert.match(await turn(session, [write("论文.md", "另\n")]), /has 1 line, and line 1 is not/)
      assert.match(await turn(session, [write("附件.md")]), /Wrote file/)
      assert.match(await turn(copy, [write("论文.md", "另\n")]), /Wrote file/)
      // Nothing is lost with the same text.
      assert.match(await turn(await server.session(), [write("附件.md")]), /Wrote file/)
      appendFileSync(path("附件.md").filePath, "苍鹭\n")
      assert.match(await turn(await server.session(), [write("附件.md")], ["附件.md"]), /Wrote file/)
    })
  })
)
