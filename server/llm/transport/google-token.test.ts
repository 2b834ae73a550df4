/*
 * Lets Google's library fetch tokens from a local server that first refuses and then grants one.
 * The same compiled request runs three times: the first run must fail as a missing credential
 * without showing the refresh token, and the other two must carry the one token granted.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { inspect } from "node:util"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { OAuth2Client } from "google-auth-library"
import { compileRequest } from "#server/llm/client.ts"
import { google } from "#server/llm/facade/google.ts"
import { LLM } from "#server/llm/llm.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { googleAccount } from "#server/llm/transport/google-token.ts"

it.live("fetches one token for several requests, and fails when there is none", () =>
  Effect.gen(function* () {
    // Answers are used up in order. A third token request would find none, so the last run passes
    // only if the token is reused.
    const answers: (readonly [status: number, body: object])[] = [
      [400, { error: "invalid_grant" }],
      [200, { access_token: "token-1", expires_in: 3600 }]
    ]
    const server = createServer((_, response) => {
      const [status, body] = answers.shift()!
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body))
    })
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    yield* Effect.promise(() => once(server.listen(0, "127.0.0.1"), "listening"))
    yield* Effect.addFinalizer(() => Effect.sync(() => server.close().closeAllConnections()))
    const authClient = new OAuth2Client({
      credentials: { refresh_token: "geheim" },
      endpoints: { oauth2TokenUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/token` }
    })
    // The account is created once and shared by all runs, since it remembers the token.
    const auth = Auth.credential(googleAccount({ authClient })).bearer()
    const ask = compileRequest(LLM.request({ model: google.configure({ auth }).model("gemini-3-pro") }))

    const error = yield* Effect.flip(ask)
    assert.deepInclude(error.reason, { kind: "missing" })
    assert.include(error.message, "invalid_grant")
    assert.notInclude(inspect(error, { depth: 9 }), "geheim")
    for (const { call } of [yield* ask, yield* ask]) assert.strictEqual(call.headers["authorization"], "Bearer token-1")
  }).pipe(Effect.scoped)
)
