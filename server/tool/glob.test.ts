import { utimesSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { GlobTool } from "#server/tool/glob.ts"
import { GrepTool } from "#server/tool/grep.ts"
import { withLocationTools } from "#test/location.ts"
import { callTool, folderWith } from "#test/tool.ts"

it.live("returns up to 100 absolute paths", () =>
  Effect.gen(function* () {
    const names = Array.from({ length: 100 }, (_, index) => [`图/${index}.png`, ""])
    const directory = folderWith({ "a.tex": "", "章/b.tex": "", ...Object.fromEntries(names) })
    const glob = (args: object) => callTool(GlobTool, args, { directory })

    const found = yield* glob({ pattern: "*.tex", path: "章" })
    assert.deepInclude(found, { title: "章", output: join(directory, "章/b.tex") })
    assert.deepStrictEqual(found.metadata, { count: 1, truncated: false })
    assert.strictEqual((yield* glob({ pattern: "*.pdf" })).output, "No files found")

    const many = yield* glob({ pattern: "图/*" })
    assert.deepStrictEqual(many.metadata, { count: 100, truncated: true })
    assert.match(many.output, /\.png\n\n\(Results are truncated: showing first 100 results\./)

    const exit = yield* Effect.exit(glob({ pattern: "*", path: "a.tex" }))
    assert.include(String(exit), `glob path must be a directory: ${join(directory, "a.tex")}`)
  })
)

it.live("returns the newest of all matching files", () =>
  Effect.gen(function* () {
    const directory = folderWith(Object.fromEntries(Array.from({ length: 1500 }, (_, index) => [`${index}.csv`, ""])))
    const newest = ["700.csv", "3.csv", "1499.csv"].map((name) => join(directory, name))
    for (const [index, path] of newest.entries()) utimesSync(path, 1, Date.now() / 1000 + 100 - index)
    const { output } = yield* callTool(GlobTool, { pattern: "*.csv" }, { directory })
    assert.deepStrictEqual(output.split("\n").slice(0, 3), newest)
  })
)

it.live("tells that git ignores files, if nothing else is found", () =>
  Effect.gen(function* () {
    const directory = folderWith({
      ".gitignore": "*.pdf\ndata/\n",
      "a.tex": "",
      "论文.pdf": "",
      "data/原始.csv": "样本"
    })
    const outputOf = (tool: typeof GlobTool | typeof GrepTool, args: object) =>
      Effect.map(callTool(tool, args, { directory }), ({ output }) => output)
    const note = (name: string) =>
      `No files found. Files that .gitignore or a similar file excludes were left out, such as ${join(directory, name)}`
    assert.strictEqual(yield* outputOf(GlobTool, { pattern: "*.pdf" }), note("论文.pdf"))
    assert.strictEqual(yield* outputOf(GlobTool, { pattern: "*.docx" }), "No files found")
    assert.strictEqual(yield* outputOf(GrepTool, { pattern: "样本", include: "*.csv" }), note("data/原始.csv"))
    assert.strictEqual(yield* outputOf(GrepTool, { pattern: "样本", include: "*.tex" }), "No files found")

    yield* withLocationTools(directory, ({ call }) =>
      Effect.gen(function* () {
        const found = yield* call("glob", { pattern: "*.pdf" })
        assert.deepStrictEqual([found.result.value, found.output?.structured], [note("论文.pdf"), { value: [] }])
        const { result } = yield* call("grep", { pattern: "样本", include: "*.csv" })
        assert.strictEqual(result.value, note("data/原始.csv"))
      })
    )
  })
)

it.live("asks for all folders below the one that it searches", () =>
  Effect.gen(function* () {
    const works = folderWith({ "论文/a.tex": "", "其他/深/b.tex": "" })
    const { asks } = yield* callTool(GlobTool, { pattern: "**/*.tex", path: ".." }, { directory: join(works, "论文") })
    assert.deepStrictEqual(asks.at(-1)?.patterns, [join(works, "*")])
  })
)
