import { afterEach, assert, it, vi } from "@effect/vitest"
import { Effect } from "effect"
import { type LocationOptions, withLocationTools } from "#test/location.ts"
import { serveSite } from "#test/site.ts"
import { folderWith } from "#test/tool.ts"

afterEach(() => vi.unstubAllEnvs())

it.live("offers the search only if it is switched on", () =>
  Effect.gen(function* () {
    const search = (flags: LocationOptions["flags"] = {}) =>
      withLocationTools(folderWith(), ({ call }) => call("websearch", { query: "苍鹭" }), { flags })
    const { url } = yield* serveSite({ "/": { result: { content: [{ text: "灰色" }] } } })
    vi.stubEnv("KESTRUNE_EXA_URL", url)
    vi.stubEnv("KESTRUNE_PARALLEL_URL", url)
    assert.strictEqual((yield* search()).result.value, "Unknown tool: websearch")
    for (const [provider, flags] of [
      ["exa", { enableExa: true }],
      ["parallel", { enableParallel: true }]
    ] as const) {
      assert.deepStrictEqual((yield* search(flags)).output, {
        structured: { provider, output: "灰色" },
        content: [{ type: "text", text: "灰色" }]
      })
    }
  }).pipe(Effect.scoped)
)
