import { mkdirSync, mkdtempSync, symlinkSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join, relative } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Makes files whose names say in which order they were changed: the last is the newest. */
const folderWith = (files: Readonly<Record<string, string | Uint8Array>>) => {
  const folder = mkdtempSync(join(tmpdir(), "search-"))
  for (const [index, [name, text]] of Object.entries(files).entries()) {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
    utimesSync(path, 1_700_000_000 + index, 1_700_000_000 + index)
  }
  return folder
}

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
  symlinkSync(folderWith({ "outside.md": "" }), join(cwd, "link"))

  it.live.each<[string, ReadonlyArray<string>]>([
    ["*.md", ["notes.md", "论文/第一章.md"]],
    ["**/*", ["notes.md", "论文/图/说明 1.txt", "论文/第一章.md"]],
    ["论文/**", ["论文/图/说明 1.txt", "论文/第一章.md"]],
    ["./论文/*.{md,txt}", ["论文/第一章.md"]],
    [join(cwd, "论文/*"), ["论文/第一章.md"]],
    [".github/**", [".github/ci.yml"]],
    ["{论文/*.md,*.txt}", ["论文/第一章.md"]],
    ["!*.md", ["论文/图/说明 1.txt"]],
    ["**/*.md", ["notes.md", "论文/第一章.md"]],
    ["10:30*", []],
    ["*.pdf", []]
  ])("finds %s, newest first and none that is ignored, hidden or outside", ([pattern, expected]) =>
    Ripgrep.use((ripgrep) => ripgrep.glob({ cwd, pattern, limit: 10 })).pipe(
      Effect.map(({ items, truncated }) => {
        assert.deepStrictEqual(
          items.map(({ path }) => relative(cwd, path)),
          expected
        )
        assert.isFalse(truncated)
      }),
      provided
    )
  )

  it.live("stops at the limit, and says whether there was more", () =>
    Effect.gen(function* () {
      const { glob } = yield* Ripgrep
      const cut = yield* glob({ cwd, pattern: "*", limit: 2 })
      assert.deepStrictEqual([cut.items.length, cut.truncated], [2, true])
      assert.isFalse((yield* glob({ cwd, pattern: "*", limit: 3 })).truncated)
    }).pipe(provided)
  )
})

describe("grep", () => {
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

  it.live("finds Chinese text with its lines, and shows the part of a long line that matched", () =>
    Effect.gen(function* () {
      const { items } = yield* grep({ pattern: "关键." })
      assert.deepStrictEqual(
        items.slice(0, 2).map(({ path, line, text }) => [relative(cwd, path), line, text]),
        [
          ["论文/正文.md", 2, "这里有关键词。"],
          ["论文/正文.md", 4, "关键词又来"]
        ]
      )
      assert.lengthOf(items, 3)
      assert.match(items[2]!.text, /^…前+关键词后+…$/)
      assert.isBelow(items[2]!.text.length, 600)
    })
  )

  it.live.each<[string, ReadonlyArray<string>]>([
    ["引(言|文) A", ["国标.txt"]],
    ["引[言文]", ["论文/正文.md", "国标.txt"]],
    ["引言(?= A)", []],
    // As bytes it would be found in the middle of other characters.
    ["杩", []]
  ])("finds %s in a text in the national encoding too", ([pattern, expected]) =>
    Effect.map(grep({ pattern }), ({ items }) =>
      assert.deepStrictEqual(
        items.map(({ path }) => relative(cwd, path)),
        expected
      )
    )
  )

  it.live("keeps to the included names and to the limit, and reads a text in the national encoding", () =>
    Effect.gen(function* () {
      const only = yield* grep({ pattern: "关键词", include: "*.md", limit: 1 })
      assert.deepStrictEqual([only.items.map(({ line }) => line), only.truncated], [[2], true])
      const inFolder = yield* grep({ pattern: "关键词", include: "论文/*.md" })
      assert.lengthOf(inFolder.items, 2)
      assert.deepStrictEqual(
        (yield* grep({ pattern: "A(?=BC)" })).items.map(({ text }) => text),
        ["引言 ABC"]
      )
    })
  )

  it.live.each<[string, string, string, { readonly file?: string }]>([
    ["unclosed group", "InvalidPatternError", "(abc", {}],
    ["No such file", "RipgrepError", "abc", { file: "没有.txt" }]
  ])("says in ripgrep's words: %s", ([words, tag, pattern, place]) =>
    Effect.gen(function* () {
      const error = yield* Effect.flip(grep({ pattern, ...place }))
      assert.propertyVal(error, "_tag", tag)
      assert.include(String(error), words)
    })
  )
})
