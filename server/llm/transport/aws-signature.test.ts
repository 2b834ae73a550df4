/*
 * Sends a request through the Bedrock client to a local server, then recomputes the signature from
 * what arrived with Node's own crypto, independently of the signing library. The server's refusal
 * repeats every header it received, which puts the credentials and the signature into the error's
 * source text; the test then searches the inspected error for them. A second test covers a session
 * token that cannot be sent as a header.
 */
import { createHash, createHmac } from "node:crypto"
import { inspect } from "node:util"
import { assert, it } from "@effect/vitest"
import { Effect, Stream } from "effect"
import { LLMClient } from "#server/llm/client.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { type ModelRequest, startModel } from "#test/stand-in/model.ts"

const credentials = { accessKeyId: "AKIA4711", secretAccessKey: "geheim/1", sessionToken: "sitzung/2+3==" }
const modelID = "arn:aws:bedrock:eu-west-1:1:inference-profile/eu.claude-v1:0"

const hmac = (key: string | Buffer, text: string) => createHmac("sha256", key).update(text).digest()
const sha256 = (text: string) => createHash("sha256").update(text).digest("hex")

/** Computes the signature as AWS does to verify a request. */
function signatureOf({ url, headers, body }: ModelRequest, secret: string) {
  // Takes what follows the access key's id, in the form `date/eu-west-1/bedrock/aws4_request`, and
  // the list of signed header names, separated by semicolons.
  const [, scope = "", names = ""] = /\/(\S+), SignedHeaders=(\S+),/.exec(headers.authorization ?? "") ?? []
  // The received path is encoded once more, segment by segment, as Signature Version 4 demands for
  // services other than S3: `%3A` becomes `%253A`, while the slashes between segments stay.
  const path = url.split("/").map(encodeURIComponent).join("/")
  // Each header line ends with its own line break. Together with the join below, this gives the
  // empty line that must stand before the list of names.
  const signed = names.split(";").map((name) => `${name}:${headers[name]}\n`)
  const request = ["POST", path, "", signed.join(""), names, sha256(JSON.stringify(body))].join("\n")
  // Derives the signing key by four chained HMACs, over date, region, service and `aws4_request`.
  // Each result is the key for the next, so the order of the scope's parts matters.
  const key = scope.split("/").reduce<string | Buffer>(hmac, `AWS4${secret}`)
  const signature = hmac(key, ["AWS4-HMAC-SHA256", headers["x-amz-date"], scope, sha256(request)].join("\n"))
  return { scope, signature: signature.toString("hex") }
}

it.live("signs the request, and masks credentials and signature in errors", () =>
  Effect.gen(function* () {
    const server = yield* startModel
    const client = yield* LLMClient
    server.otherwise = ({ headers }) => {
      const sentHeaders = Object.entries(headers).map(([name, value]) => `${name}:${value}`)
      return {
        status: 403,
        body: { Message: `The signature does not match. ${headers.authorization} ${sentHeaders.join("\n")}` }
      }
    }
    // The credentials bring along a region of their own. The check of the scope below shows that
    // the configured `eu-west-1` is the one signed for.
    const model = amazonBedrock
      .configure({
        baseURL: server.url,
        region: "eu-west-1",
        credentials: { ...credentials, region: "us-west-2" },
        headers: { "X-Team": "birds" }
      })
      .model(modelID)
    const question = { role: "user" as const, content: [{ type: "text" as const, text: "白鹭吃什么？" }] }
    const request = { model, system: [], messages: [question], tools: [] }
    // `flip` makes the failure the result, so a stream that succeeds fails the test.
    const error = yield* Effect.flip(Stream.runDrain(client.stream(request)))

    const sent = server.requests[0]!
    const { scope, signature } = signatureOf(sent, credentials.secretAccessKey)
    assert.match(scope, /^\d{8}\/eu-west-1\/bedrock\/aws4_request$/)
    assert.include(sent.headers.authorization, `Signature=${signature}`)
    // The server's message must survive the masking; only the secrets within it may go.
    assert.match(error.message, /^The signature does not match/)
    const logged = inspect(error, { depth: 9 })
    for (const secret of [signature, ...Object.values(credentials)]) assert.notInclude(logged, secret)
  }).pipe(Effect.scoped, Effect.provide(LLMClient.layer), Effect.provideService(Fetch, fetch))
)

it.effect("leaves a token with invalid characters out of the error", () =>
  Effect.gen(function* () {
    // A line break is not allowed in a header's value, so signing fails and no server is needed.
    // The readable half of the token must not show up in the error.
    const model = amazonBedrock
      .configure({ credentials: { ...credentials, sessionToken: "sitzung\n2" } })
      .model(modelID)
    const client = yield* LLMClient
    const error = yield* Effect.flip(client.generate({ model, system: [], messages: [], tools: [] }))
    assert.strictEqual(error.reason._tag, "InvalidRequestReason")
    assert.notInclude(inspect(error, { depth: 9 }), "sitzung")
  }).pipe(Effect.provide(LLMClient.layer), Effect.provideService(Fetch, fetch))
)
