/*
 * Runs the `write` and `lsp` tools in a started server, with a scripted model and a real pyright
 * process. A call goes from the model through a session, and its outcome is read back from the
 * stored messages. The order of the steps matters: "main.py" must exist in its corrected form
 * before the queries ask for its definition and its caller.
 */
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { packageProgram } from "#test/programs.ts"
import { startServer } from "#test/server.ts"
import { createLink } from "#test/skip.ts"
import { startModel } from "#test/stand-in/model.ts"
import { folderWith } from "#test/tool.ts"

it.live(
  "reports errors of a real language server after a write, and queries it",
  () =>
    Effect.gen(function* () {
      // PATH contains only the language server, and no Node to run it.
      const PATH = folderWith()
      createLink(packageProgram("pyright-langserver"), join(PATH, "pyright-langserver"))
      const model = yield* startModel
      const server = yield* startServer({
        model: model.url,
        config: { lsp: true },
        environment: { PATH, KESTRUNE_EXPERIMENTAL_LSP_TOOL: "true", KESTRUNE_DISABLE_LSP_DOWNLOAD: "true" },
        files: { "统计.py": "def 均值(数据: list[float]) -> float:\n    return sum(数据) / len(数据)\n", "a.txt": "" }
      })
      const session = yield* Effect.promise(() => server.session({ title: "t" }))
      // The model makes the call and then ends its turn with "Done.". A state that isn't completed
      // is returned as JSON, so that error messages can be matched as well.
      const use = (call: string, args: object) =>
        Effect.promise(async () => {
          model.say({ call, with: args }, "Done.")
          await server.prompt(session, "Go.")
          const { state } = (await server.messages(session))
            .flatMap(({ parts }) => parts)
            .findLast((part) => part.type === "tool")!
          return state.status === "completed" ? `${state.title}\n${state.output}` : JSON.stringify(state)
        })
      const write = (argument: string) =>
        use("write", {
          filePath: "main.py",
          content: `from 统计 import 均值\ndef run():\n    return 均值(${argument})\n`
        })
      const ask = (operation: string, filePath: string, line = 1, character = 1) =>
        use("lsp", { operation, filePath, line, character })

      // Retries, because the first write may finish before the language server has started.
      const found = yield* Effect.repeat(write('"三"'), { until: (output) => output.includes("ERROR"), times: 5 })
      assert.match(found, /please fix:\n<diagnostics file=".*main\.py">\nERROR \[3:15\] /)
      assert.strictEqual(yield* write("[3]"), "main.py\nWrote file successfully.")

      const definition = yield* ask("goToDefinition", "main.py", 3, 12)
      assert.match(definition, /^goToDefinition main\.py:3:12\n/)
      // The answer holds file URIs, in which these characters are percent-encoded.
      assert.include(definition, encodeURIComponent("统计.py"))
      assert.include(yield* ask("incomingCalls", "统计.py", 1, 5), '"name": "run"')
      assert.match(yield* ask("documentSymbol", "统计.py"), /^documentSymbol 统计\.py\n.*"name": "均值"/s)
      assert.include(yield* ask("hover", "main.py", 4), "No results found for hover")
      assert.include(yield* ask("hover", "a.txt"), "No LSP server available for this file type.")
      assert.include(yield* ask("hover", "gone.py"), `File not found: ${server.project}/gone.py`)
      assert.deepStrictEqual(yield* Effect.promise(() => server.request("GET", "/lsp")), [
        { id: "pyright", name: "pyright", root: "", status: "connected" }
      ])
    }),
  300_000
)
