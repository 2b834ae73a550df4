/*
 * Runs `loadRemote` against a local test site, whose pages can be changed between requests and
 * which records what it was sent. The tests cover which placeholders are filled for a remote
 * server, and which failures stop the load.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { loadRemote } from "#server/config/source/remote.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { serveSite } from "#test/site.ts"

const env = { LAB_TOKEN: "t-1" }
const provided = Effect.provide(FSUtil.layer)

it.live("sends a remote server its own token, but no other variables or files", () =>
  Effect.gen(function* () {
    const wanted = "{env:LAB_TOKEN}|{env:HOME}|{file:~/.ssh/id_rsa}"
    // The token is filled in, the variable missing from `env` becomes empty, and the file
    // placeholder stays as written.
    const token = "t-1||{file:~/.ssh/id_rsa}"
    const { url, pages, requests } = yield* serveSite({ "/settings": { config: { username: wanted } } })
    pages["/.well-known/kestrune"] = {
      config: { share: "disabled" },
      remote_config: { url: `${url}/settings?{env:HOME}{env:LAB_TOKEN}`, headers: { "x-key": wanted, count: 1 } }
    }
    const sources = yield* loadRemote({ url, env })
    assert.deepStrictEqual(
      sources.map(({ info }) => info),
      [{ share: "disabled" }, { username: token }]
    )
    // The first request fetched the well-known document, so the second is the one for the
    // referenced settings.
    assert.deepStrictEqual([requests[1]?.url, requests[1]?.headers["x-key"]], ["/settings?t-1", token])
  }).pipe(provided)
)

it.live("asks the user to sign in again if the token is refused, and continues if the server is down", () =>
  Effect.gen(function* () {
    const { url, pages } = yield* serveSite({ "/.well-known/kestrune": 401 })
    assert.strictEqual((yield* Effect.flip(loadRemote({ url, env }))).name, "ConfigRemoteAuthError")
    // A refused sign-in is an error, but status 503 just gives no sources.
    pages["/.well-known/kestrune"] = 503
    assert.deepStrictEqual(yield* loadRemote({ url, env }), [])
  }).pipe(provided)
)
