import { assert, it } from "vitest"
import { refusalError, retryAfterMs } from "#server/llm/http-failure.ts"

const now = Date.parse("2026-01-01T00:00:00Z")

it.each<[headers: Record<string, string>, waitMs: number | undefined]>([
  [{ "retry-after-ms": "1500", "retry-after": "10" }, 1500],
  [{ "retry-after": "2.5" }, 2500],
  [{ "retry-after": "-5" }, 0],
  [{ "retry-after": "Thu, 01 Jan 2026 00:00:30 GMT" }, 30_000],
  [{ "retry-after": "Wed, 31 Dec 2025 00:00:00 GMT" }, 0],
  [{ "retry-after": "soon" }, undefined],
  [{}, undefined]
])("%j means a wait of %s ms", (headers, waitMs) => assert.strictEqual(retryAfterMs(headers, now), waitMs))

it("repeats nothing secret, wherever the provider puts it", () => {
  const call = {
    url: "https://api.test/v1/chat?key=query%2Fsecret&alt=sse",
    headers: { authorization: "Bearer token-1", "x-goog-api-key": "google-2", "x-amz-security-token": "amazon-3" },
    body: ""
  }
  const told = `Bad key token-1. Sent: google-2, amazon-3, query/secret; again ?key=query%2Fsecret&sig=abcd4`
  const body = JSON.stringify({ error: { message: told, param: "model", client_secret: 'five"5' } })
  const error = refusalError(call, { status: 400, headers: { "set-cookie": "six=6", "x-request-id": "r7" }, body })
  const kept = JSON.stringify(error) + error.message
  assert.notMatch(kept, /token-1|google-2|amazon-3|query.{1,3}secret|abcd4|five|six/)
  assert.strictEqual(error.message, "Bad key ***. Sent: ***, ***, ***; again ?key=***&sig=***")
  assert.deepInclude(error.http, { url: "https://api.test/v1/chat", status: 400, headers: { "x-request-id": "r7" } })
})
