/*
 * Checks the search service by running it on small folders that hold ignored, hidden, linked,
 * binary and GB18030 files, so the expected values depend on the exact names and bytes of those
 * fixtures. Each describe block builds its folder once and its tests only read from it, which
 * means that a file added for one case can change the results of others. Results come unsorted, so
 * lists are compared as sets unless a single entry or the lines of one file are expected. The last
 * test calls the process runner directly, with a shell command in place of ripgrep.
 */
import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { runRipgrep } from "#server/project/ripgrep/run.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { newFolder } from "#test/repository.ts"
import { folderWith } from "#test/tool.ts"

const provided = Effect.provide(LayerNode.compile(Ripgrep.node))

describe("glob", () => {
  const cwd = folderWith({
    ".gitignore": "build/\ndraft.md\n",
    "draft.md": "",
    "build/out.md": "",
    ".github/ci.yml": "",
    "论文/第一章.md": "",
    "论文/图/说明 1.txt": "",
    "notes.md": ""
  })
  // The link leads to a folder outside of cwd, so outside.md may only turn up when a query sets
  // follow.
  symlinkSync(folderWith({ "outside.md": "" }), join(cwd, "link"))

  it.live.each<[string, readonly string[]]>([
    ["*.md", ["notes.md", "论文/第一章.md"]],
    ["**/*", ["notes.md", "论文/图/说明 1.txt", "论文/第一章.md"]],
    ["论文/**", ["论文/图/说明 1.txt", "论文/第一章.md"]],
    ["./论文/*.{md,txt}", ["论文/第一章.md"]],
    [join(cwd, "论文/*"), ["论文/第一章.md"]],
    [".github/**", [".github/ci.yml"]],
    ["{论文/*.md,*.txt}", ["论文/第一章.md"]],
    ["!*.md", ["论文/图/说明 1.txt"]],
    ["**/*.md", ["notes.md", "论文/第一章.md"]],
    ["*.TXT", ["论文/图/说明 1.txt"]],
    ["[N]OTES.*", ["notes.md"]],
    ["10:30*", []],
    ["*.pdf", []]
  ])("finds %s, but no ignored, hidden or outside files", ([pattern, expected]) =>
    Ripgrep.use((ripgrep) => ripgrep.glob({ cwd, pattern, limit: 10 })).pipe(
      Effect.map((entries) =>
        assert.sameMembers(
          entries.map(({ path }) => withSlashes(path)),
          [...expected]
        )
      ),
      provided
    )
  )

  it.live.each<[string, readonly string[]]>([
    ["[1] Müller.pdf", ["文献/[1] Mu\u0308ller.pdf"]],
    ["**/[1] Mü*.pdf", ["文献/[1] Mu\u0308ller.pdf"]],
    ["**/*müller*", ["文献/[1] Mu\u0308ller.pdf"]],
    ["./*.pdf", ["a.pdf"]]
  ])('finds %s despite brackets, composed accents and a leading "./"', ([pattern, expected]) => {
    const cwd = folderWith({ "a.pdf": "", "文献/[1] Mu\u0308ller.pdf": "", "文献/1 Muller.pdf": "" })
    return Ripgrep.use((ripgrep) => ripgrep.glob({ cwd, pattern, limit: 10 })).pipe(
      Effect.map((entries) =>
        assert.deepStrictEqual(
          entries.map(({ path }) => withSlashes(path)),
          [...expected]
        )
      ),
      provided
    )
  })

  it.live("stops at the limit, and reaches hidden and linked files on request", () =>
    Effect.gen(function* () {
      const { find } = yield* Ripgrep
      const paths = (query: object) =>
        Effect.map(find({ cwd, pattern: "!论文/**", limit: 10, ...query }), (entries) =>
          entries.map(({ path }) => withSlashes(path))
        )
      // Only the count is checked, since which two files come first isn't fixed.
      assert.lengthOf(yield* paths({ pattern: "*", limit: 2 }), 2)
      assert.sameMembers(yield* paths({ hidden: true }), [".gitignore", ".github/ci.yml", "notes.md"])
      assert.sameMembers(yield* paths({ follow: true }), ["link/outside.md", "notes.md"])
    }).pipe(provided)
  )
})

describe("grep", () => {
  // In UTF-8 this is 6000 + 9 + 6000 = 12009 bytes, below the 65536 columns at which ripgrep would
  // cut the line.
  const long = "前".repeat(2000) + "关键词" + "后".repeat(2000)
  const cwd = folderWith({
    ".gitignore": "secret.md\n",
    "secret.md": "关键词",
    "程序.bin": Buffer.from("关键词\0\0"),
    "国标.txt": Buffer.from([0xd2, 0xfd, 0xd1, 0xd4, 0x20, 0x41, 0x42, 0x43, 0x0a]),
    "长.txt": long,
    "论文/正文.md": "引言\r\n这里有关键词。\r\n没有\r\n关键词又来"
  })
  type Input = Parameters<Ripgrep["Service"]["grep"]>[0]
  const grep = (input: Pick<Input, "pattern"> & Partial<Input>) =>
    Ripgrep.use((ripgrep) => ripgrep.grep({ cwd, limit: 10, ...input })).pipe(provided)

  it.live("returns the position of each match in bytes", () =>
    Effect.gen(function* () {
      const entry = { path: join("论文", "正文.md"), type: "file" } as const
      // The first line takes 6 bytes plus CR LF, hence offset 8. Each character here has 3 bytes:
      // "键词。" follows four of them, so it starts at 12 and ends at 21. The CR is not part of the
      // text.
      assert.deepStrictEqual(yield* grep({ pattern: "这.|键词。", include: "*.md" }), [
        {
          entry,
          line: 2,
          offset: 8,
          text: "这里有关键词。",
          submatches: [
            { text: "这里", start: 0, end: 6 },
            { text: "键词。", start: 12, end: 21 }
          ]
        }
      ])
      // Positions count the bytes of the file, not of the decoded text: 2 + 2 + 1 + 1 = 6 here,
      // where UTF-8 would give 8.
      const [national] = yield* grep({ pattern: "引言 A" })
      assert.deepStrictEqual(national?.submatches, [{ text: "引言 A", start: 0, end: 6 }])
      // The line has 2000 matches. The list of submatches stops at 100, but the text stays whole.
      const [many] = yield* grep({ pattern: "前", file: "长.txt" })
      assert.deepStrictEqual([many?.text, many?.submatches.length], [long, 100])
    })
  )

  // "引言(?= A)" finds nothing because lookahead needs PCRE2, which can't run the byte pattern. The
  // search then falls back to the original pattern, which doesn't match the GB18030 file.
  it.live.each<[string, readonly string[]]>([
    ["引(言|文) A", ["国标.txt"]],
    ["引[言文]", ["论文/正文.md", "国标.txt"]],
    ["引言.[A-C]+", ["国标.txt"]],
    ["引言[ .]A", ["国标.txt"]],
    // Its lines end with CR LF.
    ["^引言$", ["论文/正文.md"]],
    ["引言(?= A)", []],
    // As bytes, the pattern would match in the middle of other characters.
    ["杩", []]
  ])("finds %s also in GB18030", ([pattern, expected]) =>
    Effect.map(grep({ pattern }), (matches) =>
      assert.sameMembers(
        matches.map(({ entry }) => withSlashes(entry.path)),
        [...expected]
      )
    )
  )

  it.live("applies the file filter and the limit, and decodes GB18030", () =>
    Effect.gen(function* () {
      const only = yield* grep({ pattern: "关键词", include: "*.md", limit: 1 })
      assert.deepStrictEqual(
        only.map(({ line }) => line),
        [2]
      )
      assert.lengthOf(yield* grep({ pattern: "关键词", include: "论文/*.md" }), 2)
      // Two lines of 正文.md and the long line. The ignored secret.md and the binary file with zero
      // bytes don't count.
      assert.lengthOf(yield* grep({ pattern: "关键词" }), 3)
      assert.deepStrictEqual(
        (yield* grep({ pattern: "A(?=BC)" })).map(({ text }) => text),
        ["引言 ABC"]
      )
    })
  )

  // The first column serves as the test's name and must also occur in the error's text. The
  // missing file is reported because a search by file name runs without "--no-messages".
  it.live.each<[string, string, string, { readonly file?: string }]>([
    ["unclosed group", "InvalidPatternError", "(abc", {}],
    ["os error 2", "RipgrepError", "abc", { file: "没有.txt" }]
  ])("passes on ripgrep's error: %s", ([words, tag, pattern, place]) =>
    Effect.gen(function* () {
      const error = yield* Effect.flip(grep({ pattern, ...place }))
      assert.propertyVal(error, "_tag", tag)
      assert.include(String(error), words)
    })
  )
})

// Read to its end, the first would never finish and the pipe would wait for a writer. The third
// holds 25 million lines of two bytes.
for (const [file, script] of [
  ["a link to an endless device", "ln -s /dev/zero 论文/.gitignore"],
  ["a pipe", "mkfifo .ignore"],
  ["a list of millions of patterns", "yes a | head -c 50000000 > .rgignore"]
] as const)
  it.live.skipIf(process.platform === "win32")(`searches a folder although an ignore file is ${file}`, () => {
    const cwd = newFolder(`mkdir 论文; echo 引言 > 论文/正文.md; ${script}`)
    return Effect.gen(function* () {
      const { find, grep } = yield* Ripgrep
      const path = join("论文", "正文.md")
      assert.deepStrictEqual(yield* find({ cwd, pattern: "*", limit: 10 }), [{ path, type: "file" }])
      assert.lengthOf(yield* grep({ cwd, pattern: "引言", limit: 10 }), 1)
    }).pipe(provided)
  })

it.live("fails if the search is killed", () =>
  Effect.gen(function* () {
    const { spawn } = yield* AppProcess
    // The command prints one complete record before it exits with 137, the shell's status for a
    // process ended by signal 9 (128 + 9). The record must not make the search pass as successful,
    // and the limit of 10 is not reached.
    const killed = ChildProcess.make("sh", ["-c", "printf 'a\\0'; exit 137"], { stdin: "ignore" })
    const query = { cwd: "/", args: [], separator: "\0", parse: (name: string) => name }
    const { message } = yield* Effect.flip(runRipgrep(() => spawn(killed), query, 10))
    assert.include(message, "137")
  }).pipe(Effect.provide(AppProcess.layer))
)
