// Tests a provider from a plugin, like that of the desktop, from its sign-in to its first answer.

import { once } from "node:events"
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { createServer, type IncomingHttpHeaders } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { ProviderList } from "#common/records/provider.ts"
import { startServer, type TestServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

const plugin = (baseURL: string) => `
let prices = 0
let exchanges = 0
const tokens = (access) => ({ type: "success", access, refresh: "r-1", expires: 1 })
export default { id: "lab", server: () => ({
  config(config) {
    const loadQuorvelModelPrices = async () => {
      if (prices++ > 0) throw new Error("offline")
      return [{ id: "m1", multiplier: "1.5" }]
    }
    config.provider.quorvel = { options: { baseURL: "${baseURL}", loadQuorvelModelPrices }, models: { m1: {} } }
  },
  provider: { id: "quorvel", models: ({ models }, { auth }) => (auth ? { ...models, paid: models.m1 } : models) },
  auth: {
    provider: "quorvel",
    loader: (auth) => ({
      fetch: async (url, init) => fetch(url, { ...init, headers: { ...init.headers, "x-token": (await auth()).access } })
    }),
    methods: [
      { type: "api", label: "密钥" },
      {
        type: "oauth",
        label: "账号",
        prompts: [
          { type: "text", key: "host", message: "地址", when: { key: "own", op: "eq", value: "yes" }, validate: (host) => host ? undefined : "请填写" }
        ],
        authorize: () => ({
          url: "https://lab.test/login", method: "code", instructions: "请粘贴",
          callback: (code) => (code === "1234" ? tokens("a-secret") : { type: "failed" })
        })
      },
      {
        type: "oauth",
        label: "扫码",
        authorize: () => ({
          url: "https://lab.test/scan", method: "auto", instructions: "",
          callback: () => new Promise((done) => setTimeout(done, 300, tokens("a-" + ++exchanges)))
        })
      },
      { type: "oauth", label: "坏的", authorize() { throw new Error("no") } }
    ]
  }
}) }`

/**
 * Starts a model and a server anew for each test that uses it, so the counters in the plugin begin
 * at zero.
 */
const start = Effect.gen(function* () {
  const model = yield* startModel
  // The extension makes Node load the text as an ES module without a package.json beside it. The
  // non-ASCII folder name tests the loading from such a path.
  const file = join(mkdtempSync(join(tmpdir(), "插件-")), "plugin.mjs")
  writeFileSync(file, plugin(model.url))
  // The conversion to a URL encodes the special characters of the path. The default model is the
  // one that the plugin offers only after a sign-in.
  const config = { plugin: [pathToFileURL(file).href], model: "quorvel/paid" }
  return { model, server: yield* startServer({ model: model.url, config }) }
})

/**
 * A string is sent as it is, so that a test can send broken JSON such as "{"; anything else is
 * serialized first. The result is a pair of status and parsed body, ready for a deep comparison.
 */
async function post(server: TestServer, step: string, body: unknown, signal: AbortSignal | null = null) {
  const response = await fetch(server.address(`/provider/quorvel/oauth/${step}`), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: typeof body === "string" ? body : JSON.stringify(body),
    signal
  })
  return [response.status, await response.json()]
}

/**
 * Reads the file anew at each call, and so sees what the server has written by then.
 */
const storedIn = ({ data }: TestServer) => JSON.parse(readFileSync(join(data, "auth.json"), "utf8")).quorvel

it.live("signs in with a code, and calls the provider with the plugin's credentials", () =>
  Effect.flatMap(start, ({ model, server }) =>
    Effect.promise(async () => {
      const { quorvel } = await server.request<any>("GET", "/provider/auth")
      assert.deepStrictEqual(quorvel[0], { type: "api", label: "密钥" })
      // The check demands exactly these keys. The plugin's `validate` is a function and must not
      // appear in the answer.
      assert.hasAllKeys(quorvel[1].prompts[0], ["type", "key", "message", "when"])

      const refused = (name: string, data = {}) => [400, { name, data }]
      const named = { providerID: "quorvel" }
      // The order matters, since the server remembers a pending sign-in. The first callback fails
      // because nothing was authorized yet. The prompt applies only if `own` is "yes", so the
      // later call without inputs passes. A wrong code doesn't use up the sign-in, as the right
      // one succeeds after it. The plugin compares the code strictly, so accepting "1234\n" shows
      // that the line break is removed first. The repeated callback shows that a completed sign-in
      // can be confirmed again.
      const steps: readonly (readonly [step: string, body: unknown, answer: readonly unknown[]])[] = [
        ["callback", { method: 1, code: "1234" }, refused("ProviderAuthOauthMissing", named)],
        ["authorize", "{", refused("BadRequest")],
        ["authorize", { method: 9 }, refused("BadRequest")],
        ["authorize", { method: 3 }, refused("BadRequest")],
        ["authorize", { method: 0 }, [200, null]],
        [
          "authorize",
          { method: 1, inputs: { own: "yes" } },
          refused("ProviderAuthValidationFailed", { field: "host", message: "请填写" })
        ],
        ["authorize", { method: 1 }, [200, { url: "https://lab.test/login", method: "code", instructions: "请粘贴" }]],
        ["callback", { method: 1 }, refused("ProviderAuthOauthCodeMissing", named)],
        ["callback", { method: 1, code: "4321" }, refused("ProviderAuthOauthCallbackFailed")],
        ["callback", { method: 1, code: "1234\n" }, [200, true]],
        ["callback", { method: 1, code: "1234" }, [200, true]]
      ]
      // One step at a time, because each depends on the state that the previous ones left.
      for (const [step, body, answer] of steps) assert.deepStrictEqual(await post(server, step, body), answer)
      assert.deepStrictEqual(storedIn(server), { type: "oauth", access: "a-secret", refresh: "r-1", expires: 1 })

      // Closes the instance that was open during the sign-in, so the prompt below has to work from
      // the stored credentials.
      await server.request("POST", "/instance/dispose")
      model.say("你好")
      assert.strictEqual(textOf(await server.prompt(await server.session(), "在吗")), "你好")
      // The header is set only by the `fetch` of the plugin's loader, which proves that the
      // request went through it.
      assert.strictEqual(model.requests[0]?.headers["x-token"], "a-secret")
      assert.notInclude(JSON.stringify(await server.request("GET", "/provider")), "a-secret")
    })
  )
)

it.live("completes a sign-in once, even if several pages wait for it or cancel", () =>
  Effect.flatMap(start, ({ server }) =>
    Effect.promise(async () => {
      // Starts the method that completes by itself, so the callbacks below need no code.
      await post(server, "authorize", { method: 2 })
      // Gives up after 100 ms, well before the 300 ms of the exchange. The resulting abort error
      // is expected and is swallowed.
      const impatient = post(server, "callback", { method: 2 }, AbortSignal.timeout(100)).catch(() => {})
      // Both requests wait for the exchange that the impatient one has already begun.
      const answers = await Promise.all([1, 2].map(() => post(server, "callback", { method: 2 })))
      await impatient
      // A request whose response was lost.
      answers.push(await post(server, "callback", { method: 2 }))
      assert.deepStrictEqual(answers, Array(3).fill([200, true]))
      // The number in the token counts the exchanges. A second one would have stored "a-2".
      assert.strictEqual(storedIn(server).access, "a-1")
    })
  )
)

it.live("adds the product's prices only on request, and omits them if they are unavailable", () =>
  Effect.flatMap(start, ({ server }) =>
    Effect.promise(async () => {
      // Fetches the provider list with the given header value, and picks the prices out of the
      // plugin's provider.
      const prices = async (asked: string) => {
        const response = await fetch(server.address("/provider"), { headers: { "X-Quorvel-Model-Prices": asked } })
        const { all } = (await response.json()) as ProviderList
        return all.find(({ id }) => id === "quorvel")!.options["quorvelModelPrices"]
      }
      // Only "1" asks for prices. This call mustn't load them either: the plugin delivers them
      // just once, and the next line still receives them.
      assert.isUndefined(await prices("true"))
      assert.deepStrictEqual(await prices("1"), [{ id: "m1", multiplier: "1.5" }])
      // The second loading throws in the plugin. The provider list must still arrive, just without
      // the prices.
      assert.isUndefined(await prices("1"))
    })
  )
)

it.live("names the variable of a missing key, and hides the values of others", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    // One variable is left unset and the other is given to the server below, which covers both
    // cases of a placeholder in the configuration.
    const scripted = {
      options: { baseURL: model.url, apiKey: "{env:MY_UNSET_KEY}", headers: { "X-Key": "{env:MY_PASS}" } },
      models: { m1: {} }
    }
    const server = yield* startServer({
      model: model.url,
      config: { provider: { scripted } },
      environment: { MY_PASS: "s3cr3t" }
    })
    // Both routes return provider settings, so the value that was filled in for the header could
    // show up in either.
    for (const path of ["/provider", "/config/providers"]) {
      assert.notInclude(JSON.stringify(yield* Effect.promise(() => server.request("GET", path))), "s3cr3t")
    }
    // The refusal comes from the service, and it is the server that must explain it by naming the
    // unset variable.
    model.say({ status: 401 })
    const { info } = yield* Effect.promise(async () => server.prompt(await server.session(), "在吗"))
    assert.match(
      (info as any).error.data.message,
      /"scripted" has no key: the environment variable MY_UNSET_KEY is not set/
    )
  })
)

it.live("lists the models of an edited provider with its stored key, but sends that to no other origin", () =>
  Effect.gen(function* () {
    // Holds the authorization header of each request, or undefined where there was none.
    const keys: unknown[] = []
    const service = createServer(({ headers }, response) => {
      keys.push(headers["authorization"])
      response.end(JSON.stringify({ data: [] }))
    }).listen(0, "127.0.0.1")
    // Closes the service at the end of the test even if an assertion fails.
    yield* Effect.addFinalizer(() => Effect.sync(() => service.close()))
    // The port is assigned by the system, and can be read only once the service is listening.
    yield* Effect.promise(() => once(service, "listening"))
    const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
    const server = yield* startServer({ model: address })
    yield* Effect.promise(async () => {
      // Each provider first gets a stored key and a configured address, and then the models are
      // requested from `/v2` of the service. For `lab` the path differs but the origin is the
      // same, so its key may be sent. For `other` the port differs, which makes it another origin.
      for (const [keyOf, baseURL] of Object.entries({ lab: `${address}/v1`, other: "http://127.0.0.1:9/v1" })) {
        await server.request("PUT", `/auth/${keyOf}`, { type: "api", key: "s3cr3t" })
        await server.request("PATCH", "/global/config", { provider: { [keyOf]: { options: { baseURL } } } })
        await server.request("POST", "/provider/models", { baseURL: `${address}/v2`, apiKey: "", headers: {}, keyOf })
      }
    })
    // The second request does arrive, but without a key. A missing entry would mean that it wasn't
    // sent at all.
    assert.deepStrictEqual(keys, ["Bearer s3cr3t", undefined])
  })
)

it.live("lists the models of a service for a page, without passing the key on or writing it to the log", () =>
  Effect.gen(function* () {
    const asked: { url?: string | undefined; headers: IncomingHttpHeaders }[] = []
    const service = createServer(({ url, headers }, response) => {
      asked.push({ url, headers })
      // The redirect leads to an address that would answer properly, so following it would be
      // noticed by a further entry in `asked`.
      if (url === "/moved/models") return void response.writeHead(302, { location: "/v1/models" }).end()
      // Covers the tidying of a list. The id " a " is trimmed, the later duplicate "a" is dropped
      // in favour of the one with a name, and the entry without an id is left out. "b" comes first
      // here but second in the answer, and gets its id as its name.
      const data = [{ id: "b" }, { id: " a ", name: "Alpha" }, { id: "a" }, {}]
      response.end(JSON.stringify({ data }))
    }).listen(0, "127.0.0.1")
    yield* Effect.addFinalizer(() => Effect.sync(() => service.close()))
    yield* Effect.promise(() => once(service, "listening"))
    const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
    const server = yield* startServer({ model: address, environment: { KESTRUNE_SERVER_PASSWORD: "pw" } })

    // The key is typed as unknown so that a test can pass one of the wrong type. The body is
    // returned as raw text, because the search for the key at the end must see exactly what was
    // sent.
    const discover = async (
      path: string,
      { apiKey = "s3cr3t" as unknown, authorization = `Basic ${btoa("kestrune:pw")}` } = {}
    ) => {
      const response = await fetch(server.address("/provider/models"), {
        method: "POST",
        headers: { authorization, "content-type": "application/json" },
        body: JSON.stringify({ baseURL: address + path, apiKey, headers: { "x-a": "1" } })
      })
      return [response.status, await response.text()] as const
    }
    const models = [
      { id: "a", name: "Alpha" },
      { id: "b", name: "b" }
    ]
    // The calls run one after another, which makes the order of `asked` predictable.
    const answers = yield* Effect.promise(async () => [
      await discover("/v1", { authorization: "" }),
      await discover("/v1"),
      await discover("/moved"),
      await discover("/v1", { apiKey: ["s3cr3t"] })
    ])
    // Without the password the request is refused with 401, and a key that isn't a string with
    // 400. The redirect still gives 200, as its failure is reported in the body.
    assert.deepStrictEqual(
      answers.map(([status]) => status),
      [401, 200, 200, 400]
    )
    assert.deepStrictEqual(JSON.parse(answers[1]![1]), { models })
    assert.deepStrictEqual(JSON.parse(answers[2]![1]), { error: "invalidResponse" })
    // Two entries for four calls: the refused ones never reached the service, and the redirect
    // wasn't followed. The key and the additional header did arrive there.
    assert.deepStrictEqual(
      asked.map(({ url, headers }) => [url, headers["authorization"], headers["x-a"]]),
      ["/v1/models", "/moved/models"].map((url) => [url, "Bearer s3cr3t", "1"])
    )
    const logs = readdirSync(join(server.data, "log")).map((name) =>
      readFileSync(join(server.data, "log", name), "utf8")
    )
    // Joining flattens the nested arrays into one text, so a single search covers the answers, the
    // refusal of the malformed key included, and the log files.
    assert.notInclude([answers, logs].join(), "s3cr3t")
  })
)
