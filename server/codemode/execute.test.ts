// The tool in the real server, with a real MCP server. What scripts can do is tested beside the interpreter.

import { createRequire } from "node:module"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { type ServerOptions, startServer, type TestServer } from "#test/server.ts"
import { type ScriptedModel, startModel } from "#test/stand-in/model.ts"
import { useTools } from "#test/use-tools.ts"

const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts"), "plain"]
const mcp = { t: { type: "local", command, timeout: 60_000 } } as const

const withServer = (
  { environment, ...options }: Omit<ServerOptions, "model">,
  body: (server: TestServer, model: ScriptedModel) => Promise<void>
) =>
  Effect.gen(function* () {
    const model = yield* startModel
    const switches = { KESTRUNE_EXPERIMENTAL_CODE_MODE: "1", ...environment }
    const server = yield* startServer({ model: model.url, environment: switches, ...options })
    yield* Effect.promise(() => body(server, model))
  })

const execute = async (server: TestServer, model: ScriptedModel, code: string) => {
  const [end] = await useTools(server, model, ["execute", { code }])
  return JSON.parse(end!.output!)
}

it.live("a script calls the tools of MCP servers, many at once", () =>
  withServer({ config: { mcp } }, async (server, model) => {
    const code = "return (await Promise.all([1, 2, 3, 4].map((n) => tools.t.slow({ n })))).length"
    const slow = { name: "t.slow" }
    expect(await execute(server, model, code)).toEqual({ ok: true, value: 4, toolCalls: [slow, slow, slow, slow] })
    const { description } = model.requests[0]!.body.tools.find((tool: any) => tool.function.name === "execute").function
    expect(description).toContain("tools.t.echo(input: {}): Promise<unknown>")

    const kinds =
      'return [typeof tools, typeof tools.t, "5" == 5, [1,2] == "1,2", new Date(0) + "", String(), [10,9,1].sort(), Object.keys(tools)]'
    const date = "1970-01-01T00:00:00.000Z"
    const values = ["object", "function", true, true, date, "undefined", [1, 10, 9], ["t", "$codemode"]]
    expect(await execute(server, model, kinds)).toEqual({ ok: true, value: values, toolCalls: [] })
  })
)
