/*
 * Checks that one API behaves as the pages expect on both generations of servers. The first three
 * tests use a started server, and each of their steps builds on the state that the earlier steps
 * left there. The others use `createScriptedApi`, where a function supplies the answers and every
 * request is recorded, so that routes, bodies and their order can be compared. Both ways go
 * through `createApi`, which fixes the protocol instead of detecting it.
 */
import { expect, test } from "vitest"
import { createSdkForServer } from "#common/client/client.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { createCompatibleApi } from "#renderer/sync/server/api/compatible.ts"
import { createSecondApi } from "#renderer/sync/server/api/second-api.ts"
import { createSecondClient } from "#renderer/sync/server/api/second-client.ts"
import { isUnanswered, serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"
import { startServer } from "#renderer/test/server.ts"

/**
 * Both generations' clients get the same `fetch`, so it sees the requests whichever protocol is
 * chosen. `own` is the directory that the API is made for, and without it the calls have to name
 * theirs.
 */
function createApi(protocol: Protocol, url: string, fetch: Fetch, own?: string) {
  const server = { url }
  return createCompatibleApi({
    protocol: async () => protocol,
    loadSecondApi: async () => createSecondApi(createSecondClient(server, fetch)),
    createFirstClient: (directory) =>
      createSdkForServer({ server, fetch, throwOnError: true, ...(directory && { directory }) }),
    directory: own
  })
}

/** Creates an API whose requests are answered by a function, and records them as "METHOD path" and body. */
function createScriptedApi(protocol: Protocol, answer: (call: string) => unknown = () => ({ data: [] })) {
  // The array is returned with the API and filled as requests arrive, so read it after the calls
  // have settled.
  const sent: { call: string; body: unknown }[] = []
  const api = createApi(protocol, "http://server.test", async (request) => {
    // The origin is cut off and the rest decoded, so a query with an encoded directory can be
    // written as "directory=/论文" in the expectations.
    const call = `${request.method} ${decodeURIComponent(request.url.slice("http://server.test".length))}`
    // The request is recorded before it is answered, so it counts even if `answer` throws. A
    // request without a body is recorded with null.
    sent.push({ call, body: request.body && (await request.json()) })
    const body = answer(call)
    // A ready response passes through with its own status and headers, and any other value becomes
    // a successful JSON answer.
    return body instanceof Response ? body : Response.json(body)
  })
  return { api, sent }
}

test("more than 100 sessions can be listed, and sessions can be created, renamed, forked and removed", async () => {
  const { connection, directory } = await startServer()
  const api = createApi("v1", connection.http.url, fetch)
  // `Promise.all` keeps the order of its input, so `made[0]` is a definite session although the
  // calls run at the same time.
  const made = await Promise.all(Array.from({ length: 103 }, () => api.session.create({ location: { directory } })))
  const sessionID = made[0]!.id
  // No limit is given, so all 103 must arrive, not just a first page of 100.
  expect((await api.session.list({ directory, parentID: null })).data).toHaveLength(103)
  expect((await api.session.list({ directory, limit: 5 })).data).toHaveLength(5)

  await api.session.rename({ sessionID, title: "第三章 绪论" })
  expect((await api.session.list({ search: "绪论" })).data).toMatchObject([
    { id: sessionID, directory, title: "第三章 绪论", slug: expect.any(String) }
  ])
  expect((await api.session.fork({ sessionID })).id).not.toBe(sessionID)
  await api.session.remove({ sessionID })
  // If the removed session were still found, the record itself would be compared with 404, and the
  // test would fail.
  expect(await api.session.get({ sessionID }).catch(serverErrorStatus)).toBe(404)
})

test("a permission request is answered, and a turn is reverted and restored", async () => {
  // With "ask", reading a file stops the turn until someone replies, which gives the test a
  // request to answer.
  const server = await startServer({ files: { "摘要.md": "旧" }, config: { permission: { read: "ask" } } })
  const { permission, session } = server.client
  // The model's two answers are prepared before the prompt: first the call of the tool, then the
  // text that follows its result.
  await server.model.say({ call: "read", with: { filePath: "摘要.md" } }, "读完了")
  const api = createApi("v1", server.connection.http.url, fetch, server.directory)
  const { id: sessionID } = await api.session.create()
  // This returns while the turn is still running. If it waited for the end, it would hang on the
  // permission request that is answered only below.
  await api.session.prompt({ sessionID, id: "msg_1", parts: [{ type: "text", text: "读摘要" }] })

  await expect.poll(async () => (await permission.list()).data).toHaveLength(1)
  await api.permission.reply({ sessionID, requestID: (await permission.list()).data[0]!.id, reply: "once" })
  // An empty status means that no session is busy any more. The revert waits for this, so that it
  // doesn't meet a running turn.
  await expect.poll(async () => (await session.status()).data).toEqual({})

  await api.session.revert.stage({ sessionID, messageID: "msg_1" })
  expect((await api.session.get({ sessionID })).revert?.messageID).toBe("msg_1")
  await api.session.revert.clear({ sessionID })
  expect((await api.session.get({ sessionID })).revert).toBeUndefined()

  expect((await api.file.list()).data).toEqual([{ path: "摘要.md", type: "file" }])
  expect((await api.file.find({ query: "摘", type: "file" })).data).toEqual([{ path: "摘要.md", type: "file" }])
  expect((await api.file.find({ query: "摘", type: "directory" })).data).toEqual([])
})

test("terminals, MCP servers, projects, changed files and API keys can be used", async () => {
  // The command exits at once, so connecting must end in "failed". That differs from the initial
  // "disabled" and shows that a connection was attempted.
  const mcp = { 文献: { type: "local", command: ["false"], enabled: false } } as const
  const { connection, directory, client, relay } = await startServer({ config: { mcp } })
  const api = createApi("v1", connection.http.url, fetch, directory)

  // The file is written after the commit, so it counts as a change. The final `cat` keeps the
  // terminal open, so it can still be updated and removed.
  const script =
    "git init -q && git -c user.name=a -c user.email=a@b commit -q --allow-empty -m 始 && echo 新 > 摘要.md"
  const { id: ptyID } = (await api.pty.create({ command: "sh", args: ["-c", `${script}; cat`] })).data
  expect((await api.pty.update({ ptyID, title: "终端", size: { rows: 20, cols: 80 } })).data.title).toBe("终端")
  // The file is the last thing the script writes, so its appearance shows that the commit is done
  // and the terminal can be removed.
  await expect.poll(async () => (await api.file.list()).data.map(({ path }) => path)).toContain("摘要.md")
  await api.pty.remove({ ptyID })
  expect((await client.pty.list()).data).toEqual([])

  await api.mcp.connect({ server: "文献" })
  expect((await client.mcp.status()).data["文献"]?.status).toBe("failed")
  await api.mcp.disconnect({ server: "文献" })
  expect((await client.mcp.status()).data["文献"]?.status).toBe("disabled")

  // This also restarts the instance of the directory, which now finds a repository.
  await api.integration.connect.key({ integrationID: "scripted", key: "k" })
  // Reads are left out, so the last two entries are the writes caused by the key: it must be
  // stored before the instance is disposed, because the restarted one has to find it.
  const writes = (await relay.requests()).filter(({ method }) => method === "PUT" || method === "POST")
  expect(writes.slice(-2).map(({ url }) => url.split("?")[0])).toEqual(["/auth/scripted", "/instance/dispose"])
  expect((await api.integration.get({ integrationID: "scripted" })).data.methods).toEqual([])

  const project = await api.project.current()
  expect(project.worktree).toBe(directory)
  expect(await api.project.directories({ projectID: project.id })).toMatchObject([{ directory }])
  // The file was never staged, yet it must be reported as added.
  expect((await api.vcs.status()).data).toMatchObject([{ file: "摘要.md", status: "added" }])
  expect((await api.vcs.diff({ mode: "working" })).data[0]?.patch).toContain("+新")
})

const sessionID = "ses_1"
const span = { value: "@图.png", start: 2, end: 8 }
/**
 * The first generation gets these parts as they are. For the second, the plain text, the file and
 * the agent go into separate fields, and the synthetic text is left out.
 */
const parts = [
  { type: "text", text: "看" },
  { type: "text", text: "批注", synthetic: true },
  { type: "file", mime: "text/plain", url: "file:///图.png", source: { type: "file", text: span, path: "/图.png" } },
  { type: "agent", name: "plan", source: span }
] as const
const mention = { text: "@图.png", start: 2, end: 8 }
/**
 * The first file claims to be plain text, but "application/pdf" is expected from its ending,
 * despite the capitals and the query. The second URL has no ending, so the given type stays.
 */
const files = [
  { type: "file", mime: "text/plain", url: "file:///a.PDF?x=1" },
  { type: "file", mime: "image/png", url: "blob:http://app.test/1", filename: "图" }
] as const

test.each<[Protocol, (api: ServerApi) => Promise<unknown>, string, unknown]>([
  ["v1", (api) => api.session.prompt({ sessionID, parts }), "POST /session/ses_1/prompt_async", { parts }],
  [
    "v2",
    (api) => api.session.prompt({ sessionID, parts }),
    "POST /api/session/ses_1/prompt",
    { text: "看", files: [{ uri: "file:///图.png", mention }], agents: [{ name: "plan", mention }] }
  ],
  [
    "v1",
    (api) =>
      api.session.command({ sessionID, command: "审稿", files, model: { providerID: "p", id: "m", variant: "high" } }),
    "POST /session/ses_1/command",
    {
      command: "审稿",
      arguments: "",
      model: "p/m",
      variant: "high",
      parts: [{ mime: "application/pdf" }, { mime: "image/png", filename: "图" }]
    }
  ],
  [
    "v2",
    (api) => api.permission.reply({ sessionID, requestID: "per_1", reply: "once", location: { directory: "/论文" } }),
    "POST /api/session/ses_1/permission/per_1/reply?location[directory]=/论文",
    { reply: "once" }
  ],
  [
    "v2",
    (api) => api.session.list({ directory: "/论文", parentID: null, limit: 5 }),
    "GET /api/session?directory=/论文&limit=5&parentID=null",
    null
  ]
])("the %s request of case %# has the expected route and body", async (protocol, act, call, body) => {
  const { api, sent } = createScriptedApi(protocol)
  await act(api)
  // The array must match in length, so exactly one request may be sent. Within its body,
  // additional fields are allowed.
  expect(sent).toMatchObject([{ call, body }])
})

test("the API is no promise, so it can be returned from an async function", async () => {
  const { api, sent } = createScriptedApi("v1")
  // Resolving a promise looks for a `then` method. If the API supplied a function for that name as
  // well, it would be taken for a promise and called, perhaps sending a request.
  expect(await Promise.resolve(api)).toBe(api)
  expect(sent).toEqual([])
})

test("a second-generation server's session is converted, and its failures are told apart", async () => {
  // Each call creates a new API, so no answer or protocol state carries over between the cases.
  const get = (answer: () => unknown) => createScriptedApi("v2", answer).api.session.get({ sessionID })
  const record = { id: sessionID, title: "引言", location: { directory: "/论文" }, time: { created: 0, updated: 0 } }
  const missing = Response.json({ _tag: "SessionNotFoundError", message: "没有" }, { status: 404 })
  // This page arrives with a successful status, so only its content type shows that the route
  // isn't part of the API.
  const page = new Response("<html>", { headers: { "content-type": "text/html; charset=utf-8" } })
  expect(await get(() => ({ data: record }))).toMatchObject({ id: sessionID, title: "引言", directory: "/论文" })
  expect(await get(() => missing).catch(serverErrorStatus)).toBe(404)
  await expect(get(() => page)).rejects.toThrow("not supported by this server")
  // Here the request itself fails without any response, which must be distinguishable from an
  // error that the server sent.
  expect(await get(dropConnection).catch(isUnanswered)).toBe(true)
})

/**
 * The entries are a type and an id, oldest first. The change of model shows that the message
 * before a prompt need not be an answer.
 */
const conversation = ["user:msg_1", "assistant:msg_2", "model-switched:msg_3", "user:msg_4", "assistant:msg_5"]
test.each([
  ["msg_4", "msg_3", "msg_4"],
  // A second-generation server can't take back the first prompt itself.
  ["msg_1", "msg_1", "msg_1"]
])("a revert to prompt %s keeps the message before it on a second-generation server", async (prompt, kept, shown) => {
  // The scripted server lists the newest message first, so the message before a prompt comes after
  // it in the pages.
  const messages = conversation.map((entry) => ({ type: entry.split(":")[0], id: entry.split(":")[1] })).toReversed()
  const record = {
    id: sessionID,
    title: "引言",
    location: { directory: "/论文" },
    time: {},
    revert: { messageID: kept }
  }
  const { api, sent } = createScriptedApi("v2", (call) => {
    if (!call.includes("/message?")) return { data: record }
    // Two messages a page.
    const start = Number(new URLSearchParams(call.split("?")[1]).get("cursor") ?? 0)
    // The cursor is an index. The first page has msg_5 and msg_4 and points to 2, and the second
    // has msg_3 and msg_2. So the message before msg_4 is found only by following the cursor.
    return { data: messages.slice(start, start + 2), cursor: { next: String(start + 2) } }
  })
  await api.session.revert.stage({ sessionID, messageID: prompt })
  // The search for the message to keep needs requests of its own, so the revert must be the last
  // one.
  expect(sent.at(-1)).toEqual({ call: "POST /api/session/ses_1/revert/stage", body: { messageID: kept } })
  // The server's record names the kept message, msg_3, but the pages must see the prompt that was
  // reverted, msg_4.
  expect((await api.session.get({ sessionID })).revert?.messageID).toBe(shown)
})

function dropConnection(): never {
  throw new TypeError("Failed to fetch")
}
/**
 * These are functions because the body of a response can be read only once.
 */
const gateway = () => new Response("Gateway Timeout", { status: 504 })
const refusal = () => Response.json({ name: "ProviderAuthOauthMissing", data: {} }, { status: 400 })

// `connectedFrom` is the number of callback requests after which the provider is listed as
// connected: 0 means from the start, and Infinity means never. Each status call uses up one
// callback and must give the outcome at the same position.
test.each<[string, connectedFrom: number, callbacks: (() => unknown)[], outcomes: string[]]>([
  ["the server confirms", Infinity, [() => true], ["complete"]],
  ["the server refuses", Infinity, [refusal], ["failed"]],
  [
    "the connection is cut, and the next requests are answered",
    Infinity,
    [dropConnection, gateway, () => true],
    ["pending", "pending", "complete"]
  ],
  ["the user finishes while the connection is cut", 1, [dropConnection], ["complete"]],
  ["the user finishes between two requests", 2, [dropConnection, refusal], ["pending", "complete"]],
  ["the provider was connected before, which proves nothing", 0, [dropConnection, refusal], ["pending", "failed"]]
])("the status of a sign-in is reported when %s", async (_, connectedFrom, callbacks, outcomes) => {
  let waits = 0
  const { api, sent } = createScriptedApi("v1", (call) => {
    if (call.endsWith("/authorize")) return { url: "https://provider.test", method: "auto", instructions: "" }
    // The counter grows before the callback runs, so a dropped connection counts too. With
    // `connectedFrom` 2, the first drop leaves it at 1 and the status pending. The refusal raises
    // it to 2, so the provider is now listed and the sign-in is complete.
    if (call.endsWith("/callback")) return callbacks[waits++]!()
    return { connected: waits >= connectedFrom ? ["a:b"] : [] }
  })
  const { attemptID } = (await api.integration.oauth.connect({ integrationID: "a:b", methodID: "1" })).data
  for (const outcome of outcomes) {
    // A rejected call becomes undefined, which the next line counts as "failed".
    const answer = await api.integration.oauth.status({ integrationID: "a:b", attemptID }).catch(() => undefined)
    expect(answer?.data.status ?? "failed").toBe(outcome)
  }
  // The method id is the string "1" for the pages, but this server receives the number 1.
  expect(sent.find(({ call }) => call.endsWith("/callback"))?.body).toEqual({ method: 1 })
  // This holds in both directions: a completed sign-in must end with the disposal of the instance,
  // and a failed one must not.
  expect(sent.at(-1)?.call === "POST /instance/dispose").toBe(outcomes.at(-1) === "complete")
})
