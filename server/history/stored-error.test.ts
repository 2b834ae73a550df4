import { APICallError, LoadAPIKeyError } from "@ai-sdk/provider"
import { assert, describe, it } from "@effect/vitest"
import { fromError } from "#server/history/stored-error.ts"
import { HeaderTimeoutError, InitError } from "#server/provider/error.ts"

type Details = Partial<ConstructorParameters<typeof APICallError>[0]>
const refused = (details: Details) =>
  new APICallError({
    message: "",
    url: "https://ann:pw1@x.test/v1?key=k-9",
    requestBodyValues: { secret: 1 },
    ...details
  })
const reset = Object.assign(new Error("read ECONNRESET"), { code: "ECONNRESET", syscall: "read" })

const cases: readonly { name: string; thrown: unknown; expected: object }[] = [
  {
    name: "for a stop by the user",
    thrown: new DOMException("Stopped", "AbortError"),
    expected: { name: "MessageAbortedError", data: { message: "Stopped" } }
  },
  {
    name: "for a missing key, also if the provider couldn't be loaded without it",
    thrown: new InitError({ providerID: "p", cause: new LoadAPIKeyError({ message: "no key" }) }),
    expected: { name: "ProviderAuthError", data: { providerID: "p", message: "no key" } }
  },
  {
    name: "for a lost connection, however deeply its error is wrapped",
    thrown: new TypeError("terminated", { cause: reset }),
    expected: {
      name: "APIError",
      data: {
        message: "Connection reset by server",
        isRetryable: true,
        metadata: { code: "ECONNRESET", syscall: "read", message: "read ECONNRESET" }
      }
    }
  },
  {
    name: "for a provider that doesn't answer",
    thrown: new HeaderTimeoutError(400),
    expected: {
      name: "APIError",
      data: {
        message: "No response headers within 400 ms",
        isRetryable: true,
        metadata: { code: "HeaderTimeoutError", timeoutMs: "400" }
      }
    }
  },
  {
    name: "for a rejected request, with the message of its body and the headers for a retry",
    thrown: refused({
      message: "Bad Request",
      statusCode: 400,
      responseBody: '{"error":{"message":"bad field","api_key":"k-9"}}',
      responseHeaders: { "retry-after-ms": "700", "set-cookie": "id=1", "x-request-id": "r1" }
    }),
    expected: {
      name: "APIError",
      data: {
        message: "Bad Request: bad field",
        responseBody: '{"error":{"message":"bad field"}}',
        isRetryable: false,
        statusCode: 400,
        responseHeaders: { "retry-after-ms": "700", "x-request-id": "r1" },
        metadata: { url: "https://x.test/v1" }
      }
    }
  },
  {
    name: "for a conversation that is too long",
    thrown: refused({ message: "prompt is too long: 9 tokens > 8 maximum", statusCode: 400 }),
    expected: { name: "ContextOverflowError", data: { message: "prompt is too long: 9 tokens > 8 maximum" } }
  },
  {
    name: "for an error that was sent instead of an answer",
    thrown: '{"message":"{\\"type\\":\\"error\\",\\"error\\":{\\"code\\":\\"insufficient_quota\\"}}"}',
    expected: {
      name: "APIError",
      data: {
        message: "Quota exceeded. Check your plan and billing details.",
        isRetryable: false,
        responseBody: '{"type":"error","error":{"code":"insufficient_quota"}}'
      }
    }
  },
  {
    name: "for any other error",
    thrown: new Error("odd"),
    expected: { name: "UnknownError", data: { message: "odd" } }
  },
  {
    name: "for a thrown value that is no error",
    thrown: { odd: 1 },
    expected: { name: "UnknownError", data: { message: '{"odd":1}' } }
  },
  {
    name: "for a thrown value that has no JSON",
    thrown: 1n,
    expected: { name: "UnknownError", data: { message: "1" } }
  }
]

describe("the stored error", () => {
  for (const { name, thrown, expected } of cases) {
    it(name, () => assert.deepStrictEqual(fromError(thrown, { providerID: "p" }), expected))
  }

  it("forbids a retry if the quota is used up, although the status is that of a rate limit", () => {
    const thrown = refused({ statusCode: 429, responseBody: '{"error":{"code":"insufficient_quota"}}' })
    assert.propertyVal(fromError(thrown, { providerID: "p" }).data, "isRetryable", false)
  })

  it("explains a gateway's HTML page instead of showing it", () => {
    const page = (statusCode: number, message: string) =>
      fromError(refused({ statusCode, message, responseBody: " <!DOCTYPE html><p>no" }), { providerID: "p" }).data
    assert.propertyVal(page(502, "Bad Gateway"), "message", "Bad Gateway")
    assert.match((page(401, "Unauthorized") as { message: string }).message, /blocked by a gateway or proxy/)
  })

  it("says once what OpenRouter quotes", () => {
    const responseBody = JSON.stringify({
      error: { message: "Provider returned error", metadata: { raw: '{"message":"bad field"}' } }
    })
    for (const [message, expected] of [
      ["Provider returned error", "Provider returned error: bad field"],
      ["[DeepInfra] bad field", "[DeepInfra] bad field"]
    ] as const) {
      const thrown = refused({ statusCode: 400, message, responseBody })
      assert.propertyVal(fromError(thrown, { providerID: "p" }).data, "message", expected)
    }
  })

  it("contains no API key that the provider quotes", () => {
    const texts = [
      "Incorrect API key provided: k-123456. See the docs.",
      "header Authorization: Bearer k-123456 is not valid",
      "GET /v1/models?key=k-123456&x=1 failed",
      '{"detail":"token \'k-123456\' has expired","authorization":"k-123456"}'
    ]
    for (const text of texts) {
      const stored = JSON.stringify([
        fromError(new Error(text), { providerID: "p" }),
        fromError(refused({ statusCode: 401, message: text, responseBody: text }), { providerID: "p" })
      ])
      assert.notInclude(stored, "k-123456")
    }
    const harmless = "The model claude-sonnet-4-5 has a limit of 8192 tokens, token 9000 is too much (request req_1a2b)"
    assert.propertyVal(fromError(new Error(harmless), { providerID: "p" }).data, "message", harmless)
  })
})
