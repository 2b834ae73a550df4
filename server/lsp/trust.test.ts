import { execFileSync } from "node:child_process"
import { join, relative } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Config } from "#server/config/config.ts"
import { makeTrustCheck, type Sign, signsOfCommand, withoutFolderModules } from "#server/lsp/trust.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { instanceIn } from "#test/instance.ts"
import { folderWith } from "#test/tool.ts"

// The open folder is "论文", and the agent changes "论文/章/a.tex".
it.live.each<[found: string, signs: readonly Sign[], files: readonly string[], content?: string]>([
  ["", [".latexmkrc"], [".latexmkrc"]],
  [".latexmkrc", [".latexmkrc"], ["论文/.latexmkrc"]],
  ["图/深/.LatexmkRC", [".latexmkrc"], ["论文/图/深/.LatexmkRC"]],
  ["../node_modules/eslint", ["node_modules/eslint"], ["node_modules/eslint/index.js"]],
  ["node_modules/eslint", ["node_modules/eslint"], ["论文/node_modules/eslint/index.js", "论文/Node_Modules/a"]],
  ["", ["node_modules/eslint"], ["论文/node_modules/other/node_modules/eslint/index.js"]],
  ["章/a.tex", ["*.tex"], []],
  ["package.json", [["package.json", "prettier"]], ["论文/package.json"], String.raw`{"\u0070rettier": "./a.js"}`],
  ["", [["package.json", "prettier"]], ["论文/package.json"], '{"name": "prettier-free"}'],
  ["", signsOfCommand(["latexindent", "-w", "$FILE"]), ["论文/latexindent"]],
  ["Tools/Fmt", signsOfCommand(["node", "./Tools/Fmt", "$FILE"]), ["论文/Tools/Fmt"]],
  ["node_modules", signsOfCommand(["npx", "fmt", "$FILE"]), ["论文/node_modules/.bin/fmt"]],
  ["Taskfile.yml", signsOfCommand(["task", "format"]), ["论文/Taskfile.yml"]],
  ["章/.Rprofile", signsOfCommand(["R", "--no-echo", "-e", "languageserver::run()"]), ["论文/章/.Rprofile"]]
])("asks the user before running %j", ([expected, signs, files, content = ""]) => {
  // The edited file is added to each row, so the open folder exists even when a row puts its files
  // only above it.
  const all = ["论文/章/a.tex", ...files]
  const directory = join(folderWith(Object.fromEntries(all.map((name) => [name, content]))), "论文")
  const held: string[] = []
  const config = Layer.mock(Config, {
    // The first call passes no map, and the refusal makes the check go on to search for signs.
    mayRun: (_, found = new Map()) =>
      Effect.sync(() => {
        held.push(...Array.from(found.values(), (path) => withSlashes(relative(directory, path))))
        return false
      })
  })
  return Effect.gen(function* () {
    const program = { id: "own", signs }
    const mayRun = yield* makeTrustCheck("lsp", [program])
    assert.strictEqual(yield* mayRun(program, join(directory, "章/a.tex")), expected === "")
    // A sign found at the start is reported twice, then and again when the program is about to
    // run, hence the set.
    assert.deepStrictEqual([...new Set(held)], expected === "" ? [] : [expected])
  }).pipe(Effect.provide([config, FSUtil.layer]), (test) =>
    Effect.scopedWith((scope) =>
      Effect.provideService(test, InstanceRef, { ...instanceIn(directory, scope), worktree: "/" })
    )
  )
})

describe.skipIf(process.platform === "win32")("imports nothing from the open folder", () => {
  it.live.each<[output: string, command: readonly string[]]>([
    ["[\n 1\n]\n", ["python3", "-m", "json.tool", "--indent", "1"]],
    ["-c 1\n", ["python3", "-Wignore", "-W", "error", "-c", "import argparse, sys; print(*sys.argv)", "1"]],
    ["-m a\n", ["python3", "/script.py", "-m", "a"]]
  ])("when Python prints %j", ([output, command]) =>
    Effect.gen(function* () {
      // An import of either file gives a nonzero exit code, on which `execFileSync` throws.
      const trap = "raise SystemExit('imported')"
      // `json.tool` imports `argparse`, and the rewritten "-m" command imports `runpy`.
      const cwd = folderWith({ "argparse.py": trap, "runpy.py": trap })
      const script = join(folderWith({ "script.py": "import sys; print(*sys.argv[1:])" }), "script.py")
      const [program = "", ...args] = yield* withoutFolderModules(command, cwd)
      // The script's real path is known only now. It lies outside `cwd` because Python searches a
      // script's own folder first.
      const ownArgs = args.map((word) => (word === "/script.py" ? script : word))
      assert.strictEqual(execFileSync(program, ownArgs, { cwd, input: "[1]", encoding: "utf8" }), output)
    }).pipe(Effect.provide(FSUtil.layer))
  )
})
