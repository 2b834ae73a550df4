import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { refusalOf } from "#server/tool/v2/web/fetch.ts"
import { withLocationTools } from "#test/location.ts"
import { serveSite } from "#test/site.ts"
import { folderWith } from "#test/tool.ts"

describe("accepts only text", () => {
  const png = "\x89PNG\r\n\x1A\n\0"
  it.each<[type: string, body: string, refusal: string | undefined]>([
    ["text/html; charset=utf-8", "<p>", undefined],
    ["application/ld+json", "{}", undefined],
    ["", "text", undefined],
    ["", "\0\0", "Unsupported fetched file content type: "],
    ["image/png", png, "Unsupported fetched image content type: image/png"],
    ["text/plain", png, "Unsupported fetched image content type: image/png"],
    ["text/plain", "%PDF-1.4", "Unsupported fetched file content type: application/pdf"],
    ["application/zip", "PK", "Unsupported fetched file content type: application/zip"]
  ])("%j %j: %s", (type, body, refusal) => {
    assert.strictEqual(refusalOf(Buffer.from(body, "latin1"), type), refusal)
  })
})

it.live("returns the page with its type to clients, and only its text to the model", () =>
  Effect.gen(function* () {
    const { url } = yield* serveSite({ "/论文": "样本" })
    yield* withLocationTools(folderWith(), ({ call, asks }) =>
      Effect.gen(function* () {
        const { result, output } = yield* call("webfetch", { url: `${url}/论文` })
        assert.deepStrictEqual(result, { type: "text", value: "样本" })
        assert.deepStrictEqual(output?.structured, {
          url: `${url}/论文`,
          contentType: "",
          format: "markdown",
          output: "样本"
        })
        assert.deepStrictEqual(asks, [{ action: "webfetch", resources: [`${url}/论文`] }])
        const tooLong = yield* call("webfetch", { url, timeout: 121 })
        assert.match(String(tooLong.result.value), /^Invalid tool input/)
      })
    )
  }).pipe(Effect.scoped)
)
