/*
 * Tests reading at two levels. The cases on lines feed byte chunks straight into the line reader
 * and compare the window that it returns. Those after them call the read tool on a folder built
 * for the case, and look at its output, metadata, attachments or permission requests. The last one
 * runs a server with a scripted model, to see what finally arrives in the model's request. A tool
 * case shares no files with another, so their order doesn't matter.
 */
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { utils, write } from "@e965/xlsx"
import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit } from "effect"
import { encode, newFile } from "#server/tool/file/text.ts"
import { completeLines, makeLineReader, MAX_LINE_LENGTH } from "#server/tool/read/line-window.ts"
import { ReadTool } from "#server/tool/read/read.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { startServer, toolStates } from "#test/server.ts"
import { createLink } from "#test/skip.ts"
import { startModel } from "#test/stand-in/model.ts"
import { callTool, folderWith } from "#test/tool.ts"

const read = (directory: string, args: object, context: Partial<ToolContext> = {}) =>
  callTool(ReadTool, args, { directory, context })

/**
 * Turns the outcome into text, so that a failure can be checked with a plain string match. A call
 * that unexpectedly succeeds gives "no error", which then fails the match instead of passing
 * unnoticed.
 */
const errorOf = <A, E>(call: Effect.Effect<A, E>) =>
  Effect.map(Effect.exit(call), (exit) => (Exit.isFailure(exit) ? String(Cause.squash(exit.cause)) : "no error"))

describe("lines", () => {
  // Drives the reader as a stream would. Empty text never enters the loop, so that `end` alone has
  // to give a valid window.
  const window = (text: string | Uint8Array, offset = 1, limit = 2000, chunk = 64 * 1024) => {
    const lines = makeLineReader(offset, limit)
    // The chunk size counts bytes, not characters. With a chunk of 2, each three-byte Chinese
    // character is split.
    const bytes = Buffer.from(text)
    // The call in the condition does the work: a `false` from `add` stops the loop before the next
    // chunk.
    for (let at = 0; at < bytes.length && lines.add(bytes.subarray(at, at + chunk)); at += chunk);
    return lines.end()
  }

  it.each<[string, Parameters<typeof window>, Omit<ReturnType<typeof window>, "shortened" | "isCounted">]>([
    ["a line feed at the end adds no line", ["foo\n"], { raw: ["foo"], count: 1, cut: false, more: false }],
    ["the last line may lack a line feed", ["a\r\n\nb"], { raw: ["a", "", "b"], count: 3, cut: false, more: false }],
    [
      "a range in the middle is returned",
      ["1\n2\n3\n4\n5\n", 2, 2],
      { raw: ["2", "3"], count: 5, cut: false, more: true }
    ],
    ["a range at the end is returned", ["1\n2\n3\n", 2, 2], { raw: ["2", "3"], count: 3, cut: false, more: false }],
    ["an offset beyond the end returns no lines", ["1\n2\n", 5], { raw: [], count: 2, cut: false, more: false }],
    [
      "an incomplete character is replaced",
      [Buffer.from("论文论\n文").subarray(0, -1)],
      { raw: ["论文论", "\uFFFD"], count: 2, cut: false, more: false }
    ],
    ["an empty file has no lines", [""], { raw: [], count: 0, cut: false, more: false }],
    [
      "characters may be split between chunks",
      ["论文\n结论\n", 1, 9, 2],
      { raw: ["论文", "结论"], count: 2, cut: false, more: false }
    ]
  ])("%s", (_, input, expected) => {
    assert.deepStrictEqual(window(...input), { ...expected, isCounted: true, shortened: [] })
  })

  it("stop at the last line that fits into 50 KB", () => {
    // A line costs 100 bytes, and one more for the line feed before it, except for the first. 506
    // lines take 51,105 bytes and fit into 51,200; 507 would take 51,206. The count still reaches
    // 3000, because the file is small enough to be counted to its end.
    const { raw, ...rest } = window(`${"x".repeat(100)}\n`.repeat(3000))
    assert.deepStrictEqual(
      [raw.length, rest],
      [506, { count: 3000, isCounted: true, cut: true, more: true, shortened: [] }]
    )
  })

  it("are truncated between characters if they are too long", () => {
    // The first line is far longer than what the reader keeps of a line. The second has 2001
    // UTF-16 units, and a cut after 2000 would split the surrogate pair at its end, so that half
    // is dropped and 1999 letters remain. The third has exactly 2000 and stays whole.
    const text = `${"论".repeat(1_000_000)}\n${"x".repeat(1999)}𠮷\n${"论".repeat(2000)}`
    const { raw, shortened } = window(text)
    const [long, pair, short] = raw
    const hint = (line: number) => `... (line truncated to 2000 chars) (read it whole with offset ${line}, limit 1)`
    assert.strictEqual(long, "论".repeat(MAX_LINE_LENGTH) + hint(1))
    assert.strictEqual(pair, "x".repeat(1999) + hint(2))
    assert.deepStrictEqual(shortened, [1, 2])
    assert.strictEqual(short, "论".repeat(2000))
  })

  it("are whole if they are read alone and fit into 50 KB", () => {
    // 17,000 characters of three bytes are 51,000 bytes, just below the limit of 51,200. Twice as
    // many exceed it, and the line is cut to a quarter of the limit, 12,800 characters.
    const paragraph = "论".repeat(17_000)
    assert.deepStrictEqual(window(`a\n${paragraph}\n`, 2, 1).raw, [paragraph])
    const { raw, shortened } = window(`a\n${paragraph}${paragraph}`, 2, 1)
    assert.deepStrictEqual([raw, shortened], [[`${"论".repeat(12_800)}... (line truncated to 12800 chars)`], [2]])
  })

  it.each([
    ["1\n2\n3\n", 1, 9, [{ first: 1, next: undefined }]],
    ["1\n2\n3\n", 2, 1, [{ first: 2, next: 3 }]],
    ["", 1, 9, [{ first: 1, next: undefined }]],
    [
      `1\n${"x".repeat(2001)}\n3\n4\n`,
      1,
      3,
      [
        { first: 1, next: 2 },
        { first: 3, next: 4 }
      ]
    ]
  ] as const)("count as read only if they are complete: %#", (text, offset, limit, complete) => {
    assert.deepStrictEqual(completeLines(window(text, offset, limit), offset), complete)
  })
})

it.live.each([
  { encoding: "gb18030", bom: false },
  { encoding: "utf-16le", bom: true },
  { encoding: "utf-8", bom: true }
] as const)("decodes a file in $encoding", (format) =>
  Effect.gen(function* () {
    // The ASCII lines fill more than 150 KB before the first Chinese character. Without a byte
    // order mark, the start of the file therefore says nothing about its encoding.
    const text = `${"\\usepackage{ctex}\n".repeat(9000)}论文\n结论\n`
    const directory = folderWith({ "论文.tex": yield* encode(text, { ...newFile, ...format, lineEnding: "\r\n" }) })
    const { output, title, metadata, asks } = yield* read(directory, { filePath: "论文.tex", offset: 9000 })
    // The blocks of the output are joined by blank lines: the numbered lines, the note about the
    // rest, then any note on the encoding.
    const [lines, end, encoding = ""] = output.split("\n\n")
    assert.strictEqual(lines, "9000: \\usepackage{ctex}\n9001: 论文\n9002: 结论")
    assert.strictEqual(end, "(End of the file, which has 9002 lines.)")
    assert.include(encoding, format.encoding === "utf-8" ? "" : `encoded in ${format.encoding.toUpperCase()}`)
    assert.deepStrictEqual([title, asks[0]?.patterns], ["论文.tex", ["论文.tex"]])
    assert.deepStrictEqual(metadata["display"], {
      type: "file",
      text: "\\usepackage{ctex}\n论文\n结论",
      truncated: true,
      lineStart: 9000
    })
  })
)

it.live("says if a file fits two encodings equally well", () =>
  Effect.gen(function* () {
    // These two bytes form a valid character in both encodings, and there is no other text to
    // decide between them.
    const directory = folderWith({ "年.txt": Buffer.from("c4ea", "hex") })
    const { output } = yield* read(directory, { filePath: "年.txt" })
    assert.include(output, "1: 年")
    assert.include(output, "shown as GB18030 text, but could as well be BIG5")
  })
)

it.live("tells the model the next offset, and reports an offset beyond the end", () =>
  Effect.gen(function* () {
    const directory = folderWith({ "a.txt": "1\n2\n3\n", empty: "" })
    const { output } = yield* read(directory, { filePath: "a.txt", limit: 2 })
    assert.strictEqual(output, "1: 1\n2: 2\n\n(These are lines 1 to 2 of 3. Go on with offset 3.)")
    assert.strictEqual((yield* read(directory, { filePath: "empty" })).output, "The file is empty.")
    assert.include(yield* errorOf(read(directory, { filePath: "a.txt", offset: 4 })), "beyond the end")
  })
)

it.live("shows the first rows of a long table, unless others are asked for", () =>
  Effect.gen(function* () {
    const rows = Array.from({ length: 4000 }, (_, index) => [`S${index}`, "大一", 3, 5])
    const header = ["编号", "年级", "Q1", "Q2"]
    const sheet = utils.book_new(utils.aoa_to_sheet([header, ...rows]), "问卷")
    const directory = folderWith({
      "问卷.csv": [header, ...rows].join("\n"),
      "宽表.csv": `${"x,".repeat(900)}\n`.repeat(100),
      "短表.csv": "编号,年级\nS1,大一\n",
      "问卷.xlsx": write(sheet, { type: "buffer", bookType: "xlsx" })
    })
    const output = (args: object) => Effect.map(read(directory, args), (result) => result.output)
    // Offset 1 and limit 2000 are the defaults, so spelling them out still gives the short
    // preview.
    const csv = yield* output({ filePath: "问卷.csv", offset: 1, limit: 2000 })
    assert.match(
      csv,
      /^1: 编号,年级,Q1,Q2\n.*\n60: S58,大一,3,5\n\n\(These are lines 1 to 60 of 4001\..*run a program/s
    )
    const workbook = yield* output({ filePath: "问卷.xlsx" })
    assert.include(workbook, "问卷 (line 3, A1:D4001)")
    assert.match(workbook, /\n60: A57\tS55\t大一\t3\t5\n\n.*run a program/s)
    // A line here has 1801 characters, so 60 of them would be over 108,000. The number of rows
    // alone can't keep this preview short.
    assert.isBelow((yield* output({ filePath: "宽表.csv" })).length, 17_000)
    assert.notInclude(yield* output({ filePath: "短表.csv" }), "run a program")
    // An offset after the preview brings back the usual limit: 2000 lines from 61 on end at 2060.
    assert.include(yield* output({ filePath: "问卷.csv", offset: 61 }), "\n2060: S2058,大一,3,5\n")
  })
)

it.live.each([
  [2000, false],
  [2001, true]
] as const)("the preview of a line with %i characters is marked as truncated only if it is", ([length, truncated]) =>
  Effect.map(read(folderWith({ "a.md": "论".repeat(length) }), { filePath: "a.md" }), ({ metadata }) =>
    assert.include(metadata["display"], { truncated })
  )
)

it.live("attaches images and PDFs by their content, and refuses other binary files", () =>
  Effect.gen(function* () {
    const png = Buffer.from("89504e470d0a1a0a0000", "hex")
    // Names and contents disagree on purpose. A PNG is named as a JPEG, one PDF header follows an
    // HTTP response, and one PDF is a web page. The empty `model.bin` can only be recognized by
    // its name, and `unknown` only by its zero byte.
    const directory = folderWith({
      "figure.jpg": png,
      "scan.pdf": "%PDF-1.7",
      "download.pdf": "HTTP/1.1 200 OK\n\n%PDF-1.7",
      "登录.pdf": "<!doctype html>",
      "talk.mp4": "PK\u0003\u0004",
      "data.tsv": "1 2\n3 4\n",
      "流程.dot": "digraph { a -> b }",
      "model.bin": "",
      unknown: Buffer.from([65, 0, 66])
    })
    const [picture] = (yield* read(directory, { filePath: "figure.jpg" })).attachments ?? []
    const url = `data:image/png;base64,${png.toString("base64")}`
    assert.deepStrictEqual(picture, { type: "file", mime: "image/png", url, filename: "figure.jpg" })
    // The second call asks for text, of which there is none.
    for (const lines of [{}, { limit: 1 }]) {
      // With a limit of 1, the tool tries to extract the text first, and falls back to the
      // attachment when the document is unreadable.
      const { attachments } = yield* read(directory, { filePath: "scan.pdf", ...lines })
      assert.strictEqual(attachments?.[0]?.mime, "application/pdf")
    }
    assert.lengthOf((yield* read(directory, { filePath: "download.pdf" })).attachments ?? [], 1)
    assert.include(yield* errorOf(read(directory, { filePath: "登录.pdf" })), "It is damaged, or not of the type")
    const video = yield* read(directory, { filePath: "talk.mp4" })
    assert.include(video.output, "handed to the user's preview")
    assert.propertyVal(video.metadata, "isUnseen", true)
    assert.include((yield* read(directory, { filePath: "data.tsv" })).output, "1: 1 2\n2: 3 4")
    assert.include((yield* read(directory, { filePath: "流程.dot" })).output, "1: digraph { a -> b }")
    for (const filePath of ["model.bin", "unknown"]) {
      assert.include(yield* errorOf(read(directory, { filePath })), "Cannot read binary file")
    }
  })
)

it.live("lists a folder, and suggests similar names for a missing file", () =>
  Effect.gen(function* () {
    const directory = folderWith({ "README.md": "", "readme-old.md": "", "论文/a.tex": "" })
    // A link to a folder is listed with a slash like the folder itself. The broken link stays in
    // the list, without one.
    createLink(join(directory, "论文"), join(directory, "link"))
    createLink(join(directory, "nowhere"), join(directory, "broken"))
    mkdirSync(join(directory, "空"))
    const { output, metadata } = yield* read(directory, { filePath: directory })
    assert.sameMembers(output.split("\n"), ["broken", "link/", "README.md", "readme-old.md", "空/", "论文/"])
    assert.deepStrictEqual(metadata["display"], { type: "directory" })
    const error = yield* errorOf(read(directory, { filePath: "Readme.md" }))
    assert.include(error, `File not found: ${join(directory, "Readme.md")}\n\nDid you mean one of these?\n`)
    assert.include(error, join(directory, "README.md"))
    // The file has full-width parentheses and the request has ASCII ones. The suggestion must show
    // the name as it is on disk.
    const draft = join(folderWith({ "终稿（修改）.md": "" }), "终稿（修改）.md")
    assert.include(yield* errorOf(read(directory, { filePath: draft.replace("（修改）", "(修改)") })), `\n${draft}`)
  })
)

it.live("asks before it reads outside the project, unless the user attached the file", () =>
  Effect.gen(function* () {
    // The file lies in one folder, while the project is another, empty one.
    const filePath = join(folderWith({ "a.txt": "a" }), "a.txt")
    const permissions = (context: Partial<ToolContext>) =>
      Effect.map(read(folderWith(), { filePath }, context), ({ asks }) => asks.map(({ permission }) => permission))
    assert.deepStrictEqual(yield* permissions({}), ["external_directory", "read"])
    assert.deepStrictEqual(yield* permissions({ extra: { bypassCwdCheck: true } }), ["read"])
  })
)

it.live("adds the instructions of the file's folder", () =>
  Effect.gen(function* () {
    const directory = folderWith({ "a.txt": "a" })
    const instructions = [{ path: "/x/AGENTS.md", content: "Write British English." }]
    const { output, metadata } = yield* callTool(ReadTool, { filePath: "a.txt" }, { directory, instructions })
    assert.isTrue(output.endsWith("\n\nInstructions from: /x/AGENTS.md\nWrite British English."))
    assert.deepStrictEqual(metadata["loaded"], ["/x/AGENTS.md"])
  })
)

it.live("doesn't send a truncated image to the model, whose provider would reject every later request", () =>
  Effect.gen(function* () {
    // Only the PNG signature and two zero bytes, with no picture behind them. Latin-1 keeps `\x89`
    // a single byte, where UTF-8 would make it two. The tool itself attaches these same bytes in
    // the case on images above, so this one has to look at the model's request.
    const project = folderWith({ "图.png": Buffer.from("\x89PNG\r\n\x1A\n\0\0", "latin1") })
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, project })
    // The first reply calls the tool, and the second ends the turn after the result was sent back.
    model.say({ call: "read", with: { filePath: "图.png" } }, "Done.")
    yield* toolStates(server)
    // The last request carries the tool result, as text in place of the picture.
    assert.match(model.requests.at(-1)!.body.messages.at(-1).content, /cannot be shown to you.*图\.png/)
  })
)
