/*
 * Most tests give the client a fetch that answers from memory, then read the Request that comes
 * back in the result, so they check exactly what would be sent. The tests of aborting and timeouts
 * need a real connection and use a local server that leaves each request open. The last test
 * bundles the client and runs it with only a few globals, as a page would.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { fileURLToPath } from "node:url"
import { setFlagsFromString } from "node:v8"
import { runInNewContext } from "node:vm"
import { assert, it } from "@effect/vitest"
import { build } from "rolldown"
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from "undici"
import { expect, onTestFinished } from "vitest"
import {
  type ClientOptions,
  createKestruneClient,
  createSdkForServer,
  type KestruneClient
} from "#common/client/client.ts"
import { buildUrl } from "#common/client/url.ts"

const directory = "/a b/论"
/**
 * The space shows the difference between the two encodings: `%20` in the header, but `+` in the
 * query.
 */
const [inHeader, inQuery] = ["%2Fa%20b%2F%E8%AE%BA", "directory=%2Fa+b%2F%E8%AE%BA"]

/**
 * Calls `answer` anew for each request, because the body of a Response can be read only once.
 */
const answering = (answer: () => Response, options: ClientOptions<false> = {}) =>
  createKestruneClient({ baseUrl: "http://lab.test/", fetch: async () => answer(), ...options })

const json = { "content-type": "application/json" }
/**
 * Spread into the parameters below, since TypeScript would reject an unknown member that is
 * written out there.
 */
const stray = { other: 1 }
const event = { id: "evt_1", aggregateID: "ses_1", seq: 0, type: "session.created", data: {} }
/**
 * Expected on calls that aren't GET. GET calls carry the same two values in their query instead.
 */
const bound = { "x-kestrune-directory": inHeader, "x-kestrune-workspace": "wrk_1" }

// Each row holds a name, the call, the expected method and URL, all expected headers, and the body
// as text. A `$body_`, `$query_` or `$headers_` prefix places a parameter that the operation
// doesn't know, while `other` has no prefix and is dropped. The bigint `2n` must arrive as the
// string "2", as JSON has no form for it.
it.each<[string, (client: KestruneClient) => Promise<{ request: Request }>, string, object, string]>([
  [
    "a reading call",
    (client) => client.pty.get({ ptyID: "a/b c" }),
    `GET /pty/a%2Fb%20c?${inQuery}&workspace=wrk_1`,
    {},
    ""
  ],
  [
    "one that names its own folder",
    (client) => client.session.messages({ sessionID: "s", directory: "/p", limit: 0, before: undefined }),
    "GET /session/s/message?directory=%2Fp&limit=0&workspace=wrk_1",
    {},
    ""
  ],
  [
    "one that names it in a header",
    (client) => client.global.health({ headers: { "x-kestrune-directory": "%2Fp", "x-kestrune-workspace": null } }),
    "GET /global/health?directory=%2Fp",
    {},
    ""
  ],
  [
    "members of a body, an unknown parameter and some that name their place",
    (client) => client.pty.create({ title: "文", ...stray, $body_size: 2n, $query_q: 3, $headers_h: 4 }),
    "POST /pty?q=3",
    { ...json, ...bound, h: "4" },
    '{"title":"文","size":"2"}'
  ],
  ["a body without members", (client) => client.pty.update({ ptyID: "p" }), "PUT /pty/p", { ...json, ...bound }, "{}"],
  [
    "a whole body, and nothing else",
    (client) => client.auth.set({ providerID: "lab", auth: { type: "api", key: "k" }, ...stray }),
    "PUT /auth/lab",
    { ...json, ...bound },
    '{"type":"api","key":"k"}'
  ],
  [
    "two parameters that share a name on the wire",
    (client) => client.sync.replay({ query_directory: "/here", body_directory: "/there", events: [event] }),
    "POST /sync/replay?directory=%2Fhere",
    { ...json, ...bound },
    `{"directory":"/there","events":[${JSON.stringify(event)}]}`
  ]
])("sends %s", async (_name, call, line, headers, body) => {
  const { request } = await call(answering(() => Response.json(true), { directory, experimental_workspaceID: "wrk_1" }))
  // Only the first space is replaced, which puts the origin between the method and the path.
  assert.strictEqual(`${request.method} ${request.url}`, line.replace(" ", " http://lab.test"))
  // Compares the whole set, so a location header that stays on a GET call after moving to the
  // query also fails.
  assert.deepStrictEqual<object>(Object.fromEntries(request.headers), headers)
  assert.strictEqual(await request.text(), body)
})

it("lists, records and dates can be query parameters, but not nested ones", () => {
  // A list repeats its name, a record puts its keys in brackets, and null or undefined members are
  // left out. In the path, a list is joined by commas after each item is encoded, and a
  // placeholder without a value stays as it is.
  const query = { list: [1, "&"], at: { a: "b c", none: null }, day: new Date(0), none: undefined }
  assert.strictEqual(
    buildUrl({ url: "a/{ids}/{missing}", path: { ids: ["x/", "y"] }, query }),
    "/a/x%2F,y/{missing}?list=1&list=%26&at[a]=b%20c&day=1970-01-01T00%3A00%3A00.000Z"
  )
  assert.throws(() => buildUrl({ url: "/", query: { list: [{}] } }))
})

// Only an undefined username gets the default; an empty one is kept. An empty password means no
// header at all, even with a username.
it.each([
  [undefined, "密码:1", "kestrune:密码:1"],
  ["", "p", ":p"],
  ["ann", "", undefined]
])("signs in as %j with %j", async (username, password, sent) => {
  const server = { url: "http://lab.test", username, password }
  const { request } = await createSdkForServer({ server, fetch: async () => Response.json(true) }).global.health()
  assert.strictEqual(
    request.headers.get("authorization") ?? undefined,
    sent && `Basic ${Buffer.from(sent).toString("base64")}`
  )
})

// The content type decides how a body is read: `[1]` becomes a list under a `+json` type, but
// stays a string under `text/x-diff`. An empty text stays "", while a 204 gives an empty record.
it.each([
  ["nothing", () => new Response(null, { status: 204 }), {}],
  ["JSON of a kind", () => new Response("[1]", { headers: { "content-type": "application/x+json; v=1" } }), [1]],
  ["text", () => new Response("[1]", { headers: { "content-type": "text/x-diff" } }), "[1]"],
  ["an empty text", () => new Response("", { headers: { "content-type": "text/x-diff", "content-length": "0" } }), ""]
])("reads %s", async (_name, answer, data) => {
  assert.deepStrictEqual<unknown>((await answering(answer).global.health()).data, data)
})

it.each([
  [{ name: "NotFoundError", data: { message: "No session" } }, "No session"],
  [{ _tag: "PtyNotFoundError", message: "No terminal" }, "No terminal"],
  [{ name: "SessionBusyError", data: { message: "" } }, "SessionBusyError"],
  [{ other: 1 }, "GET http://lab.test/global/health → 502 Bad Gateway"],
  ["broken", "broken"],
  ["", "kestrune server GET http://lab.test/global/health → 502 Bad Gateway: (empty response body)"]
])("hands on the failure %j, or throws its message", async (body, message) => {
  const text = typeof body === "string" ? body : JSON.stringify(body)
  const client = answering(() => new Response(text, { status: 502, statusText: "Bad Gateway" }))
  // An empty body is returned as an empty record, although the cause of the thrown error below
  // keeps it as "".
  assert.deepStrictEqual<unknown>((await client.global.health()).error, body || {})
  await expect(client.global.health({ throwOnError: true })).rejects.toMatchObject({
    message,
    cause: { body, status: 502 }
  })
})

it("a connection that fails before or during the response is reported, and a web page is always an error", async () => {
  const broken = new Error("reset")
  // The failing assertion throws inside fetch, so the call ends without any response.
  const before = await answering(() => assert.fail("refused")).global.health()
  assert.deepStrictEqual([before.error instanceof Error, before.response], [true, undefined])
  const body = new ReadableStream({ pull: (controller) => controller.error(broken) })
  assert.strictEqual((await answering(() => new Response(body, { headers: json })).global.health()).error, broken)

  // This rejects although `throwOnError` isn't set, unlike the failures above, which are returned
  // as `error`.
  const page = answering(() => new Response("<p>", { headers: { "content-type": "text/html" } }))
  await expect(page.global.health()).rejects.toThrow("Request is not supported")
})

async function silentServer() {
  const server = createServer()
  // `close` alone would wait for the requests that are still open.
  onTestFinished(() => server.close().closeAllConnections())
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening")
  return { server, baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

it.each<[string, (client: KestruneClient, signal: AbortSignal) => Promise<unknown>]>([
  ["a reading call", (client, signal) => client.pty.list({}, { signal })],
  ["a call with a body", (client, signal) => client.pty.create({ title: "文" }, { signal })],
  ["a stream that is connecting", async (client, signal) => (await client.global.event({}, { signal })).stream.next()]
])("aborts %s, also after a garbage collection", async (_name, call) => {
  const { server, baseUrl } = await silentServer()
  const controller = new AbortController()
  const ended = call(createKestruneClient({ baseUrl, directory }), controller.signal)
  // Waits until the request has arrived, so that the abort meets a call in flight and not one that
  // hasn't started.
  const [, response] = await once(server, "request")
  setFlagsFromString("--expose-gc")
  // The flag adds `gc` only to contexts created after it was set, hence the new one. If nothing
  // held the link between the caller's signal and the request, this collection could drop it, and
  // the abort wouldn't reach the connection.
  runInNewContext("gc")()
  controller.abort()
  // The call must settle without rejecting, and the server must see the connection close.
  await Promise.all([ended, once(response, "close")])
})

it("a call has no timeout, unlike Node's fetch", async () => {
  const originalDispatcher = getGlobalDispatcher()
  // Node's own fetch uses this dispatcher too, so a request without its own setting gives up soon.
  setGlobalDispatcher(new Agent({ headersTimeout: 1 }))
  onTestFinished(() => setGlobalDispatcher(originalDispatcher))
  const { server, baseUrl } = await silentServer()

  const patient = createKestruneClient({ baseUrl }).global.dispose()
  const [, response] = await once(server, "request")
  // Proves that the short timeout is in force while the first call is still waiting. `response`
  // belongs to that first call, which is answered only afterwards.
  await expect(fetch(baseUrl)).rejects.toMatchObject({ cause: { code: "UND_ERR_HEADERS_TIMEOUT" } })
  response.writeHead(200, json).end("true")
  assert.isTrue((await patient).data)
})

it("the client runs in a page, without Node or other packages", async () => {
  const input = fileURLToPath(new URL("client.ts", import.meta.url))
  const { output } = await build({ input, platform: "browser", write: false, output: { format: "iife", name: "sdk" } })
  const [{ code, moduleIds }] = output
  // Type imports vanish from the bundle, so a module from another folder appears here only if its
  // code is needed at run time.
  assert.deepStrictEqual(
    moduleIds.filter((id) => !/[\\/]common[\\/]client[\\/]/.test(id)),
    []
  )

  const fetch = async (request: Request) => Response.json(request.url)
  const call =
    'sdk.createSdkForServer({ server: { url: "http://lab.test", password: "密" }, directory: "/p" }).pty.list()'
  // Apart from the language itself, the code finds only these globals; using `process` or `Buffer`
  // would throw. The password lies outside the range of `btoa`, so it also needs the TextEncoder.
  const { data } = await runInNewContext(`${code};${call}`, { fetch, btoa, Headers, Request, TextEncoder, URL })
  assert.strictEqual(data, "http://lab.test/pty?directory=%2Fp")
})
