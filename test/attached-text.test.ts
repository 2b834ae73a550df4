// The texts of attachments, which the model reads on from files that are deleted after a week.

import { readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { FileRequest } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import { pdfOf } from "#test/pdf.ts"
import { scriptedConfig, startServer, textOf } from "#test/server.ts"
import { type ModelRequest, type Reply, startModel } from "#test/stand-in/model.ts"
import { twoServers, workspaceID } from "#test/two-servers.ts"
import { sentMessages, until } from "#test/with-session.ts"

/**
 * Packs content into a base64 data URL, so an attachment travels inside the message itself. A
 * string is encoded as UTF-8 first, which keeps the Chinese text intact.
 */
function file(filename: string, mime: string, bytes: Uint8Array | string): FileRequest {
  const url = `data:${mime};base64,${Buffer.from(bytes).toString("base64")}`
  return { type: "file", mime, url, filename }
}
/**
 * Each line carries its own number: index 149,999 yields "第 150000 条". A test that reads from
 * offset 150,000 can therefore tell from the text alone whether it got the right line.
 */
const notes = file("笔记.md", "text/plain", Array.from({ length: 200_000 }, (_, at) => `第 ${at + 1} 条\n`).join(""))
const paper = file("论文.pdf", "application/pdf", pdfOf([["绿地能减轻热岛效应"]]))

/** Reads one line of the saved file of this name, and answers with the result. */
const readLine =
  (name: string, offset: number) =>
  ({ body }: ModelRequest): Reply => {
    // One prompt leads to two model requests. The first ends with the user's message and gets a
    // tool call; the second ends with the tool's result, which is echoed as the answer. Without
    // this check the model would call the tool again and again.
    const last = body.messages.at(-1)
    if (last.role === "tool") return last.content
    // The search runs over JSON, where a line break is a backslash followed by "n", so the path
    // ends there or at a closing quote. A colon just before the break is not taken as part of the
    // path.
    const named = new RegExp(`${name}(?:\\.|:) (?:I|i)ts text is saved as (\\S+?)(?::?\\\\n|")`, "g")
    const paths = [...JSON.stringify(body.messages).matchAll(named)]
    // The last mention wins, so a path that is stated again later in the conversation takes
    // precedence over earlier ones.
    return { call: "read", with: { filePath: paths.at(-1)?.[1], offset, limit: 1 } }
  }

it.live(
  "an attached text can be read on from the same line after its file was deleted, in copies, and after a summary",
  () =>
    Effect.gen(function* () {
      const model = yield* startModel
      const server = yield* startServer({ model: model.url, config: { permission: { external_directory: "deny" } } })
      // Without the force option, removal throws if the folder is missing. The second call below
      // thus also proves that the texts had been written again after the first.
      const deleteTexts = () => rmSync(join(server.data, "tool-output"), { recursive: true })
      const ask = async (session: Session, name: string, line: number) => {
        model.otherwise = readLine(name, line)
        return textOf(await server.prompt(session, "读下去"))
      }
      yield* Effect.promise(async () => {
        const session = await server.session()
        model.say("好")
        await server.request("POST", `/session/${session.id}/message`, { parts: [notes, paper] })
        deleteTexts()
        assert.match(await ask(session, "笔记.md", 150_000), /^150000: 第 150000 条\n/)

        model.say("摘要")
        await server.request("POST", `/session/${session.id}/summarize`, { providerID: "scripted", modelID: "m1" })
        // The summary comes between the attachment and this question, so the path has to be found
        // in what the model is sent afterwards.
        assert.match(await ask(session, "论文.pdf", 4), /^4: 绿地能减轻热岛效应\n/)
        deleteTexts()
        const fork = await server.request<Session>("POST", `/session/${session.id}/fork`, {})
        assert.match(await ask(fork, "笔记.md", 150_000), /^150000: 第 150000 条\n/)
        assert.match(await ask(fork, "论文.pdf", 4), /^4: 绿地能减轻热岛效应\n/)
      })
    })
)

it.live("an attached text can be read on after the conversation has moved to another computer", () =>
  Effect.gen(function* () {
    const { model, local, ask, follow, move, prompt } = yield* twoServers
    yield* Effect.promise(async () => {
      await follow()
      const { id } = await ask<Session>("POST", "/session", {})
      model.say("好")
      await ask("POST", `/session/${id}/message`, { parts: [notes] })
      await move(id, workspaceID)
      // Removed only after the move, so that the answer cannot come from files which this server
      // wrote when the message was sent.
      rmSync(join(local.data, "tool-output"), { recursive: true })
      model.otherwise = readLine("笔记.md", 150_000)
      assert.match(textOf(await prompt(id, "读下去")), /^150000: 第 150000 条\n/)
    })
  })
)

it.live("in the second runtime, attached texts can be read on after they were deleted, and after two summaries", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const files = { "kestrune.json": JSON.stringify(scriptedConfig(model.url)) }
    const server = yield* startServer({ model: model.url, files })
    yield* Effect.promise(async () => {
      const session = await server.sessionV2()
      const send = async (name: string, body: object) => {
        // Counted before the request is posted. If it were counted afterwards, a model request
        // that had already arrived would be missed, and the wait would go on for another one.
        const sent = model.requests.length
        await server.request("POST", `/api/session/${session.id}/${name}`, body)
        await until(() => model.requests.length > sent)
      }
      model.otherwise = () => "好"
      const { url: uri, mime, filename: name } = notes
      await send("prompt", { text: "读", files: [{ uri, mime, name }] })
      // The labels describe the conversation as each round begins: no summary, then one, then two.
      // Each round deletes the texts, prompts, checks the file at the path the model was given,
      // and compacts for the next round.
      for (const _ of ["attached", "summarised", "summarised again"]) {
        rmSync(join(server.data, "tool-output"), { recursive: true })
        await send("prompt", { text: "读下去" })
        const [, path = ""] = /笔记\.md\S* its text is saved as ([^\s"\\:]+)/i.exec(sentMessages(model)) ?? []
        assert.include(readFileSync(path, "utf8"), "第 150000 条")
        await send("compact", {})
      }
    })
  })
)
