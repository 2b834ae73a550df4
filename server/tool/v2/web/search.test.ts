import { afterEach, assert, it, vi } from "@effect/vitest"
import { Effect } from "effect"
import { withLocationTools } from "#test/location.ts"
import { serveSite } from "#test/site.ts"
import { folderWith } from "#test/tool.ts"

afterEach(() => vi.unstubAllEnvs())

it.live("offers the search only if a service is set up, and uses that service", () =>
  Effect.gen(function* () {
    const search = withLocationTools(folderWith(), ({ call }) => call("websearch", { query: "苍鹭" }))
    assert.strictEqual((yield* search).result.value, "Unknown tool: websearch")
    const { url } = yield* serveSite({ "/": { result: { content: [{ text: "灰色" }] } } })
    for (const provider of ["exa", "parallel"]) {
      vi.stubEnv(`KESTRUNE_${provider.toUpperCase()}_URL`, url)
      assert.deepStrictEqual((yield* search).output, {
        structured: { provider, output: "灰色" },
        content: [{ type: "text", text: "灰色" }]
      })
      vi.unstubAllEnvs()
    }
  }).pipe(Effect.scoped)
)
