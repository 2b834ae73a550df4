import { assert, it } from "vitest"
import { refusalError, retryAfterMs } from "#server/llm/http-failure.ts"
import { maskSecrets } from "#server/llm/secrets.ts"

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

it("masks secrets wherever the provider's response repeats them", () => {
  const call = {
    url: "https://api.test/v1/chat?key=query%2Fsecret&alt=sse",
    headers: { authorization: "Bearer token-1", "x-goog-api-key": "google-2", "x-amz-security-token": "amazon-3" },
    body: ""
  }
  const message = `Bad key token-1. Sent: google-2, amazon-3, query/secret; again ?key=query%2Fsecret&sig=abcd4`
  const body = JSON.stringify({ error: { message: message, param: "model", client_secret: 'five"5' } })
  const error = refusalError(call, { status: 400, headers: { "set-cookie": "six=6", "x-request-id": "r7" }, body })
  const logged = JSON.stringify(error) + error.message
  assert.notMatch(logged, /token-1|google-2|amazon-3|query.{1,3}secret|abcd4|five|six/)
  assert.strictEqual(error.message, "Bad key ***. Sent: ***, ***, ***; again ?key=***&sig=***")
  const { request, response } = error.reason.http!
  assert.strictEqual(request.url, "https://api.test/v1/chat?key=***&alt=sse")
  assert.deepInclude(response, { status: 400, headers: { "set-cookie": "***", "x-request-id": "r7" } })
})

it.each([
  ["a key that was copied with a trailing newline", "Who is sk-4711?", "Who is ***?"],
  ["the password in an address", "http://ann:hunter2@lab.test", "http://ann:***@lab.test"],
  ["a key in the value of another pair", "url=https://a.test/?api_key=xyz&n=1", "url=https://a.test/?api_key=***&n=1"],
  ["neither short values nor token counts", "abc max_tokens=5", "abc max_tokens=5"]
])("masks %s", (_, text, expected) => {
  const call = { url: "http://ann:hunter2@lab.test", headers: { "x-api-key": "sk-4711\n", "api-key": "abc" } }
  assert.strictEqual(maskSecrets(text, call), expected)
})

const refusal = (status: number, body = "", headers = {}) =>
  refusalError({ url: "https://api.test", headers: {} }, { status, headers, body }).reason

it.each<[status: number, body: string, reason: object]>([
  [500, "blocked for safety", { _tag: "ContentPolicyReason" }],
  [408, "", { _tag: "ProviderInternalReason", status: 408 }],
  [418, "", { _tag: "UnknownProviderReason", status: 418 }],
  [422, "prompt is too long", { _tag: "InvalidRequestReason", classification: "context-overflow" }]
])("classifies status %s with the body '%s'", (status, body, reason) =>
  assert.deepInclude(refusal(status, body), reason)
)

it("parses an error response that repeats a large picture", () => {
  const body = JSON.stringify({ message: "Unknown field", input: "A".repeat(25_000_000) })
  assert.strictEqual(refusal(422, body).message, "Unknown field")
})

it("reads the rate limits from the response headers", () => {
  const headers = { "x-ratelimit-remaining-requests": "0", "anthropic-ratelimit-input-tokens-reset": "soon" }
  const rateLimit = { retryAfterMs: 2000, remaining: { requests: "0" }, reset: { "input-tokens": "soon" } }
  assert.deepInclude(refusal(429, "", { ...headers, "retry-after": "2" }), { rateLimit })
  assert.notProperty(refusal(429), "rateLimit")
})
