// What a model reads of PDF and office files that can't be shown to it.

import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { utils, write } from "@e965/xlsx"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { RequestPart } from "#common/records/message.ts"
import { docOf } from "#test/office.ts"
import { pdfOf } from "#test/pdf.ts"
import { scriptedConfig, startServer, toolResultText, toolStates } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { folderWith } from "#test/tool.ts"
import { until } from "#test/with-session.ts"
import { officeFileOf } from "#test/zip.ts"

const paper = pdfOf([["绿地能减轻热岛效应"], ["效果随面积增加"]])
const paperText = "[Page 1]\n4: 绿地能减轻热岛效应\n5: \n6: [Page 2]\n7: 效果随面积增加"
const table = utils.book_new(utils.aoa_to_sheet([["样地", 27.5]]), "气温")
const word = () => officeFileOf("<w:document><w:body><w:p><w:r><w:t>绿地</w:t></w:r></w:p></w:body></w:document>")
const dataUrl = (mime: string, bytes: Uint8Array) => `data:${mime};base64,${Buffer.from(bytes).toString("base64")}`

it.live("the read tool returns the text of documents, which can't be edited as text", () =>
  Effect.gen(function* () {
    const draft = yield* Effect.promise(word)
    const project = folderWith({
      "论文.pdf": paper,
      "扫描.pdf": pdfOf([[]]),
      "稿.docx": draft,
      "气温.xlsx": write(table, { type: "buffer", bookType: "xlsx" }),
      "旧稿.doc": docOf({ body: "旧稿\r", comments: "删去\r" }),
      "~$稿.docx": Buffer.alloc(162)
    })
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, project })
    model.say(
      [
        { call: "read", with: { filePath: "论文.pdf" } },
        { call: "read", with: { filePath: "扫描.pdf" } },
        { call: "read", with: { filePath: "稿.docx" } },
        { call: "read", with: { filePath: "气温.xlsx", offset: 3 } },
        { call: "read", with: { filePath: "旧稿.doc" } },
        { call: "read", with: { filePath: "~$稿.docx" } }
      ],
      [
        { call: "edit", with: { filePath: "稿.docx", oldString: "绿地", newString: "湿地" } },
        { call: "write", with: { filePath: "稿.docx", content: "湿地" } }
      ],
      "Done."
    )
    const states = yield* toolStates(server)
    const expected = [
      ["completed", paperText],
      ["error", "Its pages are pictures without text"],
      ["completed", "1: Text of a Word document, which edit and write can't change.\n2: \n3: 绿地"],
      ["completed", "3: [Sheet 1: 气温]\n4: A1\t样地\t27.5"],
      ["completed", "are missing.\n2: \n3: 旧稿\n4: \n5: [Comments]\n6: 删去"],
      ["error", "who has it open"],
      ["error", "would damage it"],
      ["error", "would damage it"]
    ] as const
    assert.lengthOf(states, expected.length)
    for (const [index, [status, text]] of expected.entries()) {
      assert.strictEqual(states[index]?.status, status)
      assert.include(toolResultText(states[index]), text)
    }
    assert.deepStrictEqual(readFileSync(join(project, "稿.docx")), draft)
  })
)

it.live(
  "a document's saved text is changed only if the user agrees, and is read anew if a command has changed it",
  () =>
    Effect.gen(function* () {
      const project = folderWith({ "论文.pdf": paper })
      const model = yield* startModel
      const permission = { "*": "allow", settings: "deny" } as const
      const server = yield* startServer({ model: model.url, project, config: { permission } })
      const read = { call: "read", with: { filePath: "论文.pdf" } }
      model.say(read, "Done.")
      yield* toolStates(server)
      const [name = ""] = readdirSync(join(server.data, "tool-output"))
      const path = join(server.data, "tool-output", name)
      model.say(
        { call: "edit", with: { filePath: path, oldString: "能减轻", newString: "不减轻" } },
        { call: "bash", with: { command: `python3 -c "open('${path}', 'w').write('绿地不减轻热岛效应')"` } },
        "Done."
      )
      const [edit, command] = yield* toolStates(server)
      assert.match(toolResultText(edit), /^The user has specified a rule/)
      assert.strictEqual(command?.status, "completed")
      assert.strictEqual(readFileSync(path, "utf8"), "绿地不减轻热岛效应")

      model.say(read, "Done.")
      assert.include(toolResultText((yield* toolStates(server))[0]), paperText)
      assert.include(readFileSync(path, "utf8"), "绿地能减轻热岛效应")
    })
)

it.live("attached documents are the same text in every request, also after a restart", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const office = "application/vnd.openxmlformats-officedocument.wordprocessingml.document"
    const draft = yield* Effect.promise(word)
    const parts: readonly RequestPart[] = [
      { type: "text", text: "讲什么？" },
      { type: "file", mime: "application/pdf", url: dataUrl("application/pdf", paper), filename: "论文.pdf" },
      { type: "file", mime: office, url: dataUrl(office, draft), filename: "稿.docx" }
    ]
    model.say("绿地。", "是。")
    const session = yield* Effect.promise(() => server.session())
    yield* Effect.promise(() => server.request("POST", `/session/${session.id}/message`, { parts }))
    yield* Effect.promise(() => until(() => model.titles.length > 0))
    yield* Effect.promise(server.crash)
    yield* Effect.promise(() => server.prompt(session, "确定？"))
    const [first, second] = model.requests.map(({ body }) => body.messages)
    assert.deepStrictEqual(second.slice(0, first.length), first)
    const text = first
      .at(-1)
      .content.map((part: { text?: string }) => part.text)
      .join("\n")
    assert.include(text, paperText)
    assert.include(text, "3: 绿地")

    // The user's own words are enough for a title.
    const title = JSON.stringify(model.titles[0]!.body.messages)
    assert.include(title, "讲什么？")
    assert.notInclude(title, "绿地")
  })
)

it.live("a model that is shown the pages of a PDF gets the comments on it as text, attached or read by a tool", () =>
  Effect.gen(function* () {
    const comment = "/Subtype/Text/F 4/Rect[90 690 110 710]/T(Chen)/Contents(Which year?)"
    const commented = pdfOf([["The trees cool the town"], ["Second page"]], { annotations: [comment] })
    const model = yield* startModel
    const pdf = { modalities: { input: ["text", "pdf"], output: ["text"] } } as const
    const anthropic = { npm: "@ai-sdk/anthropic", options: { baseURL: model.url, apiKey: "k" }, models: { m1: pdf } }
    const config = { model: "anthropic/m1", provider: { anthropic }, permission: { "*": "allow" } } as const
    const project = folderWith({ "论文.pdf": commented, "无批注.pdf": paper })
    const server = yield* startServer({ model: model.url, project, config })
    const reads = ["论文.pdf", "无批注.pdf"].map((filePath) => ({ call: "read", with: { filePath } }))
    model.say(reads, "Done.")
    const file = {
      type: "file",
      mime: "application/pdf",
      url: dataUrl("application/pdf", commented),
      filename: "稿.pdf"
    }
    yield* Effect.promise(async () => {
      const session = await server.session()
      await server.request("POST", `/session/${session.id}/message`, { parts: [{ type: "text", text: "改" }, file] })
    })
    const sent = JSON.stringify(model.requests[1]?.body.messages)
    for (const name of ["稿.pdf", "论文.pdf"]) assert.include(sent, `The comments on \\"${name}\\"`)
    assert.notInclude(sent, `The comments on \\"无批注.pdf`)
    assert.include(sent, "[Page 1]\\nThe trees{>>Chen: Which year?<<} cool the town")
    assert.notInclude(sent, "Second page")
  })
)

it.live("of a long PDF, the model gets the beginning, and where to read the rest", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, config: { permission: { external_directory: "deny" } } })
    const pages = Array.from({ length: 60 }, () => Array.from({ length: 40 }, () => "绿地能降低城市的温度。"))
    const book = pdfOf([...pages, ["全书完"]])
    const url = dataUrl("application/pdf", book)
    const parts: readonly RequestPart[] = [{ type: "file", mime: "application/pdf", url, filename: "县志.pdf" }]
    model.otherwise = ({ body }) => {
      const [, path, offset] = /saved as (\S+)\.\\n.*Go on with offset (\d+)/s.exec(JSON.stringify(body.messages)) ?? []
      return body.messages.at(-1).role === "tool"
        ? "Done."
        : { call: "read", with: { filePath: path, offset: Number(offset) } }
    }
    const session = yield* Effect.promise(() => server.session())
    yield* Effect.promise(() => server.request("POST", `/session/${session.id}/message`, { parts }))
    const [first, second] = model.requests.map(({ body }) => JSON.stringify(body.messages))
    assert.notInclude(first!, "全书完")
    assert.include(second!, "全书完")
  })
)

it.live(
  "the second runtime sends the text of PDF files, attached or read by a tool, and says after a summary where it is",
  () =>
    Effect.gen(function* () {
      const model = yield* startModel
      const settings = JSON.stringify(scriptedConfig(model.url))
      const project = folderWith({ "kestrune.json": settings, "论文.pdf": paper })
      const server = yield* startServer({ model: model.url, project })
      model.say({ call: "read", with: { path: "论文.pdf" } }, "Done.")
      const id = yield* Effect.promise(async () => {
        const session = await server.sessionV2()
        const files = [
          { uri: dataUrl("application/pdf", pdfOf([["附件"]])), mime: "application/pdf", name: "附件.pdf" }
        ]
        await server.request("POST", `/api/session/${session.id}/prompt`, { text: "读", files })
        return session.id
      })
      const { body } = yield* model.request(1)
      const sent = JSON.stringify(body.messages)
      assert.include(sent, "4: 附件")
      assert.include(sent, JSON.stringify(paperText).slice(1, -1))

      // After a summary, it can still read them.
      model.say("摘要", "好")
      yield* Effect.promise(async () => {
        await server.request("POST", `/api/session/${id}/compact`, {})
        await server.request("POST", `/api/session/${id}/prompt`, { text: "读下去" })
      })
      const next = yield* model.request(3)
      assert.match(JSON.stringify(next.body.messages), /摘要.*附件\.pdf: its text is saved as \S+_pdf_/)
    })
)
