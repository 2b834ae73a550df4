import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { FileSystem } from "#server/project/file/file-system.ts"
import { rank } from "#server/project/file/rank.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { folderWith } from "#test/tool.ts"

const outside = folderWith({ "diary.txt": "secret" })
const real = folderWith({ "b.tex": "苍鹭\n", "A.tex": "", "章/一/引言.tex": "灰色的苍鹭\n" })
symlinkSync(outside, join(real, "door"))
symlinkSync("章", join(real, "chapters"))
/** The folder is opened through a symbolic link. */
const directory = join(folderWith(), "paper")
symlinkSync(real, directory)

type Files = Effect.Success<ReturnType<FileSystem["Service"]["of"]>>
const using = <A, E>(operation: (files: Files) => Effect.Effect<A, E>) =>
  FileSystem.use((system) => Effect.scoped(Effect.flatMap(system.of(directory), operation))).pipe(
    Effect.provide(LayerNode.compile(FileSystem.node))
  )

it.live("lists, reads and searches by paths relative to the folder", () =>
  using((files) =>
    Effect.gen(function* () {
      const paths = (entries: readonly { path: string }[]) => entries.map(({ path }) => path)
      assert.deepStrictEqual(paths(yield* files.list()), ["章/", "A.tex", "b.tex"])
      assert.deepStrictEqual(paths(yield* files.list({ path: "chapters" })), ["chapters/一/"])
      assert.deepStrictEqual(paths(yield* files.find({ query: "一", type: "directory" })), ["章/一/"])
      assert.deepStrictEqual(paths(yield* files.glob({ pattern: "*.tex", path: "章" })), ["章/一/引言.tex"])
      for (const path of ["章", "章/一/引言.tex"]) {
        const matches = yield* files.grep({ pattern: "苍鹭", path })
        assert.deepStrictEqual(paths(matches.map(({ entry }) => entry)), ["章/一/引言.tex"])
      }
      const { content, mime } = yield* files.read({ path: "b.tex" })
      assert.deepStrictEqual([Buffer.from(content).toString(), mime], ["苍鹭\n", "text/x-tex"])
    })
  )
)

it.live.each([
  ["read", "../none.txt", "Path escapes the location"],
  ["read", join(outside, "diary.txt"), "Path escapes the location"],
  ["read", "door/diary.txt", "Path escapes the location"],
  ["list", "door", "Path escapes the location"],
  ["glob", "door", "Path escapes the location"],
  ["grep", "door/diary.txt", "Path escapes the location"],
  ["read", "章", "Path is not a file"],
  ["list", "b.tex", "Path is not a directory"]
] as const)("refuses to %s %s", ([operation, path, message]) =>
  Effect.gen(function* () {
    const input = { path, pattern: "." }
    assert.include(String(yield* Effect.exit(using<unknown, unknown>((files) => files[operation](input)))), message)
  })
)

it.each([
  ["main", ["main.tex", "old/main.tex", "mainly.md", "domain.md", "main/a.md", "my-animation.md"]],
  ["ＭＡＩＮ old", ["old/main.tex"]],
  ["引", ["章/引言.tex"]],
  ["zzz", []]
])("ranks paths for %s", (query, expected) => {
  const paths = ["my-animation.md", "main/a.md", "domain.md", "章/引言.tex", "mainly.md", "old/main.tex", "main.tex"]
  const ranked = (limit: number) =>
    rank(
      paths.map((path) => ({ path })),
      query,
      limit
    ).map(({ path }) => path)
  assert.deepStrictEqual([ranked(10), ranked(2)], [expected, expected.slice(0, 2)])
})
