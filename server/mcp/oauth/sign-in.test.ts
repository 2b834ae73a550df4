import { once } from "node:events"
import { mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { createServer as createProxy, request } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { delimiter, join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import type { McpAuthStart } from "#common/records/mcp.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { freePort } from "#test/free-port.ts"
import { startServer } from "#test/server.ts"
import { startRemoteMcp } from "#test/stand-in/mcp-remote.ts"
import { startModel } from "#test/stand-in/model.ts"
import { useTools } from "#test/use-tools.ts"

const patience = { timeout: 60_000 }
const connected = { status: "connected" }

/** The test acts as the browser: the fake opener only records URLs, and exits with the given code. */
const setUp = Effect.fnUntraced(function* ({ openerCode = 0, registers = true, path = "/mcp" } = {}) {
  const bin = mkdtempSync(join(tmpdir(), "opener-"))
  const notes = join(bin, "opened")
  writeFileSync(notes, "")
  for (const name of ["xdg-open", "open"]) {
    writeFileSync(join(bin, name), `#!/bin/sh\necho "$1" >> ${notes}\nexit ${openerCode}`, { mode: 0o755 })
  }
  const opened = async (count: number) => {
    const lines = () => readFileSync(notes, "utf8").split("\n").slice(0, -1)
    await expect.poll(lines, patience).toHaveLength(count)
    return lines().at(-1)!
  }

  const model = yield* startModel
  const remote = yield* startRemoteMcp({ registers })
  const callbackPort = yield* Effect.promise(freePort)
  const config = { type: "remote", url: remote.origin + path, oauth: { callbackPort }, ...patience } as const
  const environment = { PATH: bin + delimiter + commandEnvironment()["PATH"] }
  const server = yield* startServer({ model: model.url, config: { mcp: { lib: config } }, environment })
  const callback = `http://127.0.0.1:${callbackPort}/mcp/oauth/callback`
  const authenticate = () => server.request("POST", "/mcp/lib/auth/authenticate")
  const signIn = async () => {
    const status = authenticate()
    await fetch(await opened(1))
    return await status
  }
  const file = join(server.data, "mcp-auth.json")
  return { model, remote, server, config, callback, file, opened, authenticate, signIn }
})

const scenario = (
  name: string,
  body: (stage: Effect.Success<ReturnType<typeof setUp>>) => Promise<void>,
  options?: Parameters<typeof setUp>[0]
) => it.live(name, () => Effect.flatMap(setUp(options), (stage) => Effect.promise(() => body(stage))))

async function codeOf(authorizationUrl: string) {
  const { headers } = await fetch(authorizationUrl, { redirect: "manual" })
  return new URL(headers.get("location")!).searchParams.get("code")
}

scenario("signs in through the browser, refreshes and keeps the tokens, and removes them on request", async (stage) => {
  const { server, model, remote, file, callback } = stage
  expect(await server.request("GET", "/mcp")).toEqual({ lib: { status: "needs_auth" } })
  const status = stage.authenticate()
  const page = await fetch(await stage.opened(1))
  expect(await page.text()).toContain("<title>Authorization successful · Kestrune</title>")
  expect(await status).toEqual(connected)
  expect(statSync(file).mode & 0o777).toBe(0o600)
  await expect(fetch(callback)).rejects.toThrow("fetch failed")

  remote.expireTokens()
  expect(await useTools(server, model, ["lib_shelf"])).toMatchObject([{ output: "书架" }])
  await server.crash()
  expect(await server.request("GET", "/mcp")).toEqual({ lib: connected })

  expect(await server.request("DELETE", "/mcp/lib/auth")).toEqual({ success: true })
  expect(await server.request("GET", "/mcp")).toEqual({ lib: { status: "needs_auth" } })
  expect(readFileSync(file, "utf8")).not.toContain("Token")
})

scenario(
  "signs in to a server that answers openly until its tools are asked for",
  async ({ server, model, signIn }) => {
    expect(await server.request("GET", "/mcp")).toEqual({ lib: { status: "needs_auth" } })
    expect(await signIn()).toEqual(connected)
    expect(await useTools(server, model, ["lib_shelf"])).toMatchObject([{ output: "书架" }])
  },
  { path: "/open" }
)

scenario(
  "offers a sign-in once a call needs one, though the server has listed its tools without",
  async ({ server, model, signIn }) => {
    expect(await server.request("GET", "/mcp")).toEqual({ lib: connected })
    expect(await useTools(server, model, ["lib_shelf"])).toMatchObject([{ status: "error" }])
    expect(await server.request("GET", "/mcp")).toEqual({ lib: { status: "needs_auth" } })
    expect(await signIn()).toEqual(connected)
    expect(await useTools(server, model, ["lib_shelf"])).toMatchObject([{ output: "书架" }])
  },
  { path: "/public" }
)

scenario("accepts a code that the user enters, whatever other folders do meanwhile", async ({ server }) => {
  const finish = (code: string | null) => server.request("POST", "/mcp/lib/auth/callback", { code })
  await expect(finish("early")).rejects.toThrow(/400 .*No sign-in is under way/)
  const { authorizationUrl, oauthState } = await server.request<McpAuthStart>("POST", "/mcp/lib/auth")
  expect(oauthState).toMatch(/^[\da-f]{64}$/)
  expect(authorizationUrl).toContain(oauthState)

  const directory = mkdtempSync(join(tmpdir(), "other-"))
  for (const path of ["/mcp/lib/connect", "/mcp/lib/auth", "/instance/dispose"]) {
    const url = server.address(path)
    url.searchParams.set("directory", directory)
    expect((await fetch(url, { method: "POST" })).status).toBe(200)
  }
  await server.request("POST", "/mcp/lib/connect")

  await expect(finish("mistyped")).rejects.toThrow(/400 .*Unknown code/)
  expect(await finish(await codeOf(authorizationUrl))).toEqual(connected)
})

scenario("completes the newer of two sign-ins, and ignores callbacks with a wrong state", async (stage) => {
  const older = stage.authenticate().catch(String)
  const olderUrl = await stage.opened(1)
  const newer = stage.authenticate()
  const newerUrl = await stage.opened(2)
  for (const [query, status, detail] of [
    ["/other", 404, "Not found"],
    ["?code=x", 400, "Missing required state parameter"],
    [`?state=${new URL(newerUrl).searchParams.get("state")}`, 400, "No authorization code provided"],
    ["?code=x&state=guess", 400, "Invalid or expired state parameter"],
    ["?error=x&error_description=<b>&state=guess", 200, "<pre>&lt;b&gt;</pre>"]
  ] as const) {
    const answer = await fetch(stage.callback + query)
    expect([answer.status, await answer.text()]).toEqual([status, expect.stringContaining(detail)])
  }
  await fetch(olderUrl)
  expect(await older).toContain("OAuth state mismatch")
  await fetch(newerUrl)
  expect(await newer).toEqual(connected)
})

scenario(
  "completes all pending sign-ins with a server, in every folder, once the user has signed in",
  async (stage) => {
    const older = stage.authenticate()
    await stage.opened(1)
    const address = stage.server.address("/mcp/lib/auth/authenticate")
    address.searchParams.set("directory", mkdtempSync(join(tmpdir(), "other-")))
    const elsewhere = fetch(address, { method: "POST" }).then((response) => response.json())
    await stage.opened(2)
    const newest = stage.authenticate()
    await fetch(await stage.opened(3))
    expect(await Promise.all([older, elsewhere, newest])).toEqual([connected, connected, connected])
  }
)

scenario("keeps the old credentials when the user refuses a new sign-in", async (stage) => {
  await stage.signIn()
  const before = readFileSync(stage.file, "utf8")
  const refused = stage.authenticate().catch(String)
  await fetch(`${stage.callback}?error=access_denied&state=${new URL(await stage.opened(2)).searchParams.get("state")}`)
  expect(await refused).toMatch(/400 .*access_denied/)
  expect(readFileSync(stage.file, "utf8")).toBe(before)
})

scenario(
  "publishes the URL when no browser opens, and completes when the user enters the code",
  async ({ server, authenticate }) => {
    const events = server.events()
    await events.next()
    const status = authenticate()
    for await (const { type, properties } of events) {
      if (type !== "mcp.browser.open.failed") continue
      const code = await codeOf((properties as { url: string }).url)
      await server.request("POST", "/mcp/lib/auth/callback", { code })
      break
    }
    expect(await status).toEqual(connected)
  },
  { openerCode: 3 }
)

scenario(
  "needs a configured client if the server registers none, and doesn't store its secret",
  async ({ server, remote, config, callback, file, signIn }) => {
    expect(await server.request("GET", "/mcp")).toMatchObject({ lib: { status: "needs_client_registration" } })
    remote.registerClient({ client_id: "lab", client_secret: "hush", redirect_uris: [callback] })
    const oauth = { ...config.oauth, clientId: "lab", clientSecret: "hush" }
    await server.request("POST", "/mcp", { name: "lib", config: { ...config, oauth } })
    expect(await signIn()).toEqual(connected)
    expect(readFileSync(file, "utf8")).not.toContain("hush")
  },
  { registers: false }
)

const threeCalls = [["lib_shelf"], ["lib_shelf"], ["lib_shelf"]] as const
const threeAnswers = threeCalls.map(() => ({ output: "书架" }))

scenario("repeats calls when the server has dropped the session", async ({ server, model, remote, signIn }) => {
  await signIn()
  for (const status of [404, 400]) {
    remote.forgetSessions(status)
    expect(await useTools(server, model, ...threeCalls)).toMatchObject(threeAnswers)
  }
})

scenario("uses a refresh token only once, and reports when a new sign-in is needed", async (stage) => {
  const { server, model, remote } = stage
  await stage.signIn()
  remote.expireTokens()
  expect(await useTools(server, model, ...threeCalls)).toMatchObject(threeAnswers)
  expect(remote.replayed).toEqual([])

  remote.revokeTokens()
  expect(await useTools(server, model, ["lib_shelf"])).toMatchObject([{ status: "error" }])
  expect(await server.request("GET", "/mcp")).toEqual({ lib: { status: "needs_auth" } })
})

scenario("falls back to the older transport, with the configured headers", async ({ server, model, remote }) => {
  const config = { type: "remote", url: `${remote.origin}/sse`, headers: { "x-room": "7" }, ...patience }
  await server.request("POST", "/mcp", { name: "old", config })
  expect(await useTools(server, model, ["old_shelf"])).toMatchObject([{ output: "书架 7" }])
})

it.live("connects through the proxy of the environment", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const remote = yield* startRemoteMcp()
    const { host } = new URL(remote.origin)
    const proxy = createProxy((asked, answer) => {
      const target = asked.url!.replace("library.test", host)
      const options = { method: asked.method!, headers: { ...asked.headers, host } }
      asked.pipe(request(target, options, (found) => found.pipe(answer.writeHead(found.statusCode!, found.headers))))
    }).listen(0, "127.0.0.1")
    yield* Effect.promise(() => once(proxy, "listening"))
    yield* Effect.addFinalizer(() => Effect.sync(() => proxy.close().closeAllConnections()))
    const mcp = { far: { type: "remote", url: "http://library.test/sse", ...patience } } as const
    const environment = { http_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, no_proxy: "" }
    const server = yield* startServer({ model: model.url, config: { mcp }, environment })
    expect(yield* Effect.promise(() => server.request("GET", "/mcp"))).toEqual({ far: connected })
  })
)

it.live("sends no token to another URL that is configured under the same name", () =>
  Effect.gen(function* () {
    const { server, config, signIn } = yield* setUp()
    const stranger = yield* startRemoteMcp()
    yield* Effect.promise(async () => {
      await signIn()
      await server.request("POST", "/mcp", { name: "lib", config: { ...config, url: stranger.url } })
      await server.request("POST", "/mcp/lib/connect")
      expect([await server.request("GET", "/mcp"), stranger.shown]).toEqual([{ lib: { status: "needs_auth" } }, []])
    })
  })
)
