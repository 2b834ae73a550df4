// Tests a configured provider, and a plugin that signs the user in to it, in a real server.

import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { startServer } from "#test/server.ts"

/**
 * Runs one sign-in from start to end over HTTP: an attempt without a code, one with a wrong code,
 * one that succeeds, and the removal of the credential. A configuration file and a plugin are
 * written into the project of a real server, and `ask` records the text of each answer. The same
 * secret is planted in the configuration and in the plugin's credential, so a single search
 * through the recorded answers at the end shows whether any of them gave it away.
 */
const secret = "k-123456"
/**
 * The secret stands in four places: the API settings, a provider header, the request body and a
 * model header. `club` has a model but no API, and is not listed until the user has signed in.
 */
const configuration = {
  plugins: ["./sign-in.mjs"],
  providers: {
    lab: {
      name: "实验室",
      api: { type: "aisdk", package: "@ai-sdk/openai-compatible", url: "http://lab.test", settings: { token: secret } },
      request: { headers: { Authorization: `Bearer ${secret}` }, body: { apiKey: secret, effort: "low" } },
      models: { m: { request: { headers: { "x-api-key": secret } } } }
    },
    club: { models: { n: {} } }
  }
}
/**
 * The secret is filled in when this template is evaluated, so the written file contains it
 * literally. The plugin accepts only the code "1234".
 */
const plugin = `export default { id: "sign-in", setup: ({ integration }) => integration.transform((draft) => {
  draft.update("club", (ref) => { ref.name = "俱乐部" })
  draft.method.update({
    integrationID: "club",
    method: { type: "oauth", id: "web", label: "账号" },
    authorize: async () => ({ url: "http://club.test", instructions: "请粘贴", mode: "code", callback: async (code) => {
      if (code !== "1234") throw new Error("wrong code")
      return { type: "oauth", access: "${secret}" }
    } })
  })
}) }`

// `it.live` keeps the real clock, which the server and the waiting below need.
it.live("signs the user in with a code, and hides the key", () =>
  Effect.gen(function* () {
    const files = { "kestrune.json": JSON.stringify(configuration), "sign-in.mjs": plugin }
    const server = yield* startServer({ model: "http://127.0.0.1:9", files })
    const answers: string[] = []
    const ask = async (method: string, path: string, body?: object): Promise<{ status: number; body: any }> => {
      const url = server.address(`/api/${path}`)
      url.searchParams.set("location[directory]", server.project)
      const headers = { "content-type": "application/json" }
      const response = await fetch(url, { method, headers, ...(body && { body: JSON.stringify(body) }) })
      // A body can be read only once, so the text is taken from a clone and the original is left
      // for `json()`.
      answers.push(await response.clone().text())
      // Status 204 comes without a body, on which `json()` would fail.
      return { status: response.status, body: response.status === 204 ? undefined : await response.json() }
    }
    const idsOf = async (path: string) => (await ask("GET", path)).body.data.map(({ id }: { id: string }) => id)

    yield* Effect.promise(async () => {
      // The user's plugins load in the background.
      while ((await ask("GET", "integration/club")).body.data === undefined) await sleep(50)
      // `club` is configured but has no credential yet, so neither it nor its model "n" appears.
      assert.deepStrictEqual([await idsOf("provider"), await idsOf("model")], [["lab"], ["m"]])
      assert.deepInclude(await ask("GET", "provider/nobody"), { status: 404 })

      // Starts a new attempt and returns its path, to which the calls below add "/complete" or
      // nothing.
      const begin = async () => {
        const input = { methodID: "web", inputs: {}, label: "办公室" }
        return `integration/attempt/${(await ask("POST", "integration/club/connect/oauth", input)).body.data.attemptID}`
      }
      const refused = (kind: string, message: string) => ({
        status: 400,
        body: { _tag: "InvalidRequestError", message, kind: `integration_${kind}` }
      })
      const first = await begin()
      const missing = refused("code_required", "Authorization code is required")
      // A missing code does not use up the attempt: the next call completes the same one with a
      // wrong code.
      assert.deepStrictEqual(await ask("POST", `${first}/complete`, {}), missing)
      const wrong = refused("authorization", "Authentication failed")
      assert.deepStrictEqual(await ask("POST", `${first}/complete`, { code: "1" }), wrong)
      // The refusal carries only a general message. The plugin's own error text is found in the
      // attempt's status.
      assert.containSubset(await ask("GET", first), { body: { data: { status: "failed", message: "wrong code" } } })

      // The first attempt has failed for good, so the right code goes to a new one.
      const second = await begin()
      assert.strictEqual((await ask("POST", `${second}/complete`, { code: "1234" })).status, 204)
      assert.containSubset(await ask("GET", second), { body: { data: { status: "complete" } } })
      assert.deepStrictEqual(await idsOf("provider"), ["lab", "club"])
      const { connections } = (await ask("GET", "integration/club")).body.data
      assert.containSubset(connections, [{ type: "credential", label: "办公室" }])
      // With its only credential gone, `club` has to disappear from the providers again.
      assert.strictEqual((await ask("DELETE", `credential/${connections[0].id}`)).status, 204)
      assert.deepStrictEqual(await idsOf("provider"), ["lab"])
      // Covers each answer since the first request, including the errors and the polling.
      assert.notInclude(answers.join(), secret)
    })
  })
)
