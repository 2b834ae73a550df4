import { expect, test } from "vitest"
import { createSdkForServer } from "#common/client/client.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { createApiForServer, createCompatibleApi } from "#renderer/sync/server/api/compatible.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"
import { startServer } from "#renderer/test/server.ts"

function compatible(protocol: Protocol, url: string, fetch: Fetch, own?: string) {
  const server = { url }
  return createCompatibleApi({
    protocol: async () => protocol,
    current: createApiForServer({ server, fetch }),
    legacy: (directory) => createSdkForServer({ server, fetch, throwOnError: true, ...(directory && { directory }) }),
    directory: own
  })
}

/** An API over a function in place of a server, with what was sent as "METHOD path" and its body. */
function scripted(protocol: Protocol, answer: (call: string) => unknown = () => ({ data: {} })) {
  const sent: { call: string; body: unknown }[] = []
  const api = compatible(protocol, "http://server.test", async (request) => {
    const call = `${request.method} ${decodeURIComponent(request.url.slice("http://server.test".length))}`
    sent.push({ call, body: request.body && (await request.json()) })
    const body = answer(call)
    return body instanceof Response ? body : Response.json(body)
  })
  return { api, sent }
}

test("sessions are made, listed beyond a hundred, renamed, forked and removed on the real server", async () => {
  const { connection, directory } = await startServer()
  const api = compatible("v1", connection.http.url, fetch)
  const made = await Promise.all(Array.from({ length: 103 }, () => api.session.create({ location: { directory } })))
  const sessionID = made[0]!.id
  expect((await api.session.list({ directory, parentID: null })).data).toHaveLength(103)
  expect((await api.session.list({ directory, limit: 5 })).data).toHaveLength(5)

  await api.session.rename({ sessionID, title: "第三章 绪论" })
  expect((await api.session.list({ search: "绪论" })).data).toMatchObject([
    { id: sessionID, location: { directory }, legacy: { title: "第三章 绪论", slug: expect.any(String) } }
  ])
  expect((await api.session.fork({ sessionID })).id).not.toBe(sessionID)
  await api.session.remove({ sessionID })
  expect(await api.session.get({ sessionID }).catch(serverErrorStatus)).toBe(404)
})

test("a turn is asked about, answered, reverted and brought back on the real server", async () => {
  const server = await startServer({ files: { "摘要.md": "旧" }, config: { permission: { read: "ask" } } })
  await server.model.say({ call: "read", with: { filePath: "摘要.md" } }, "读完了")
  const api = compatible("v1", server.connection.http.url, fetch, server.directory)
  const { id: sessionID } = await api.session.create()
  await api.session.prompt({ sessionID, id: "msg_1", text: "读摘要" })

  await expect.poll(async () => (await api.permission.request.list()).data).toHaveLength(1)
  const [ask] = (await api.permission.request.list()).data
  expect(ask).toMatchObject({ sessionID, action: "read", source: { type: "tool" } })
  expect(await api.session.active()).toEqual({ [sessionID]: { type: "running" } })
  await api.permission.reply({ sessionID, requestID: ask!.id, reply: "once" })
  await expect.poll(() => api.session.active()).toEqual({})

  await api.session.revert.stage({ sessionID, messageID: "msg_1" })
  expect((await api.session.get({ sessionID })).revert?.messageID).toBe("msg_1")
  await api.session.revert.clear({ sessionID })
  expect((await api.session.get({ sessionID })).revert).toBeUndefined()

  expect((await api.location.get()).directory).toBe(server.directory)
  expect((await api.file.list()).data).toEqual([{ path: "摘要.md", type: "file" }])
  expect((await api.file.find({ query: "摘", type: "file" })).data).toEqual([{ path: "摘要.md", type: "file" }])
  expect((await api.file.find({ query: "摘", type: "directory" })).data).toEqual([])
})

test("terminals, MCP servers, changes, projects and keys are reached on the real server", async () => {
  const mcp = { 文献: { type: "local", command: ["false"], enabled: false } } as const
  const { connection, directory, client, relay } = await startServer({ config: { mcp } })
  const api = compatible("v1", connection.http.url, fetch, directory)

  const script =
    "git init -q && git -c user.name=a -c user.email=a@b commit -q --allow-empty -m 始 && echo 新 > 摘要.md"
  const { id: ptyID } = (await api.pty.create({ command: "sh", args: ["-c", `${script}; cat`] })).data
  expect((await api.pty.update({ ptyID, title: "终端", size: { rows: 20, cols: 80 } })).data.title).toBe("终端")
  await expect.poll(async () => (await api.file.list()).data.map(({ path }) => path)).toContain("摘要.md")
  await api.pty.remove({ ptyID })
  expect((await client.pty.list()).data).toEqual([])

  await api.mcp.connect({ server: "文献" })
  expect((await client.mcp.status()).data["文献"]?.status).toBe("failed")
  await api.mcp.disconnect({ server: "文献" })
  expect((await client.mcp.status()).data["文献"]?.status).toBe("disabled")

  // This also starts the folder's instance anew, which now finds a repository.
  await api.integration.connect.key({ integrationID: "scripted", key: "k" })
  const writes = (await relay.requests()).filter(({ method }) => method === "PUT" || method === "POST")
  expect(writes.slice(-2).map(({ url }) => url.split("?")[0])).toEqual(["/auth/scripted", "/instance/dispose"])
  expect((await api.integration.get({ integrationID: "scripted" })).data.methods).toEqual([])

  const project = await api.project.current()
  expect(await api.project.list()).toContainEqual(expect.objectContaining({ id: project.id, worktree: directory }))
  expect(await api.project.directories({ projectID: project.id })).toMatchObject([{ directory }])
  expect((await api.vcs.status()).data).toMatchObject([{ file: "摘要.md", status: "added" }])
  expect((await api.vcs.diff({ mode: "working" })).data[0]?.patch).toContain("+新")
})

const sessionID = "ses_1"
const mention = { text: "@图.png", start: 2, end: 8 }
const span = { value: "@图.png", start: 2, end: 8 }

test.each<[Protocol, (api: ServerApi) => Promise<unknown>, string, unknown]>([
  [
    "v1",
    (api) =>
      api.session.prompt({
        sessionID,
        text: "看",
        files: [{ uri: "file:///图.png", mention }, { uri: "file:///a.PDF?x=1" }, { uri: "data:image/gif;base64,AA" }],
        agents: [{ name: "plan", mention }]
      }),
    "POST /session/ses_1/prompt_async",
    {
      parts: [
        { type: "text", text: "看" },
        { mime: "text/plain", source: { type: "file", text: span, path: "file:///图.png" } },
        { mime: "application/pdf" },
        { mime: "image/gif" },
        { type: "agent", name: "plan", source: span }
      ]
    }
  ],
  [
    "v1",
    (api) => api.session.command({ sessionID, command: "审稿", model: { providerID: "p", id: "m", variant: "high" } }),
    "POST /session/ses_1/command",
    { command: "审稿", arguments: "", model: "p/m", variant: "high" }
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
    "GET /api/session?directory=/论文&parentID=null&limit=5",
    null
  ]
])("%s sends case %# to its route", async (protocol, act, call, body) => {
  const { api, sent } = scripted(protocol)
  await act(api)
  expect(sent).toMatchObject([{ call, body }])
})

test("what a first-generation server can't do fails by name, and sends nothing", async () => {
  const { api, sent } = scripted("v1")
  await expect(api.session.compact({ sessionID })).rejects.toThrow("A model is required to compact a V1 session")
  await expect(api.mcp.list()).rejects.toThrow("API method unavailable: list")
  await expect(api.model.list()).rejects.toThrow("API namespace unavailable: model")
  expect(await Promise.resolve(api)).toBe(api)
  expect(sent).toEqual([])
})

test("a second-generation server's record is unwrapped, and its failures are told apart", async () => {
  const get = (answer: () => unknown) => scripted("v2", answer).api.session.get({ sessionID })
  const missing = Response.json({ _tag: "SessionNotFoundError", message: "没有" }, { status: 404 })
  const page = new Response("<html>", { headers: { "content-type": "text/html" } })
  expect(await get(() => ({ data: { id: sessionID } }))).toEqual({ id: sessionID })
  await expect(get(() => missing)).rejects.toMatchObject({ _tag: "SessionNotFoundError", cause: { status: 404 } })
  await expect(get(() => page)).rejects.toMatchObject({ reason: "Content" })
  await expect(get(cut)).rejects.toMatchObject({ reason: "Transport" })
})

function cut(): never {
  throw new TypeError("Failed to fetch")
}
const gateway = () => new Response("Gateway Timeout", { status: 504 })
const refusal = () => Response.json({ name: "ProviderAuthOauthMissing", data: {} }, { status: 400 })

test.each<[string, connectedFrom: number, callbacks: (() => unknown)[], outcomes: string[]]>([
  ["the server confirms", Infinity, [() => true], ["complete"]],
  ["the server refuses", Infinity, [refusal], ["failed"]],
  ["it is cut and asked again", Infinity, [cut, gateway, () => true], ["pending", "pending", "complete"]],
  ["the user finishes during a cut", 1, [cut], ["complete"]],
  ["she finishes between two waits", 2, [cut, refusal], ["pending", "complete"]],
  ["an older sign-in proves nothing", 0, [cut, refusal], ["pending", "failed"]]
])("the wait for a sign-in: %s", async (_, connectedFrom, callbacks, outcomes) => {
  let waits = 0
  const { api, sent } = scripted("v1", (call) => {
    if (call.endsWith("/authorize")) return { url: "https://provider.test", method: "auto", instructions: "" }
    if (call.endsWith("/callback")) return callbacks[waits++]!()
    return { connected: waits >= connectedFrom ? ["a:b"] : [] }
  })
  const { attemptID } = (await api.integration.oauth.connect({ integrationID: "a:b", methodID: "1" })).data
  for (const outcome of outcomes) {
    const answer = await api.integration.oauth.status({ integrationID: "a:b", attemptID }).catch(() => undefined)
    expect(answer?.data.status ?? "failed").toBe(outcome)
  }
  expect(sent.find(({ call }) => call.endsWith("/callback"))?.body).toEqual({ method: 1 })
  expect(sent.at(-1)?.call === "POST /instance/dispose").toBe(outcomes.at(-1) === "complete")
})
