/*
 * Tests the local services over real HTTP, from the request checks to the routes' answers. Each
 * test opens services on a directory and a server on a port of its own, then sends requests with a
 * session taken straight from the token service. Some tests put extra routes in front of the local
 * ones to reach behaviour of the server itself, such as form limits and error handling.
 */
import { once } from "node:events"
import { statSync, writeFileSync } from "node:fs"
import { type IncomingMessage, request } from "node:http"
import { join } from "node:path"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import * as z from "zod/mini"
import { LOCAL_BACKEND } from "#common/product.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { type Route, route } from "#desktop/local/http/route.ts"
import { listen } from "#desktop/local/http/server.ts"
import { localRoutes } from "#desktop/local/routes.ts"
import { openServices, type Services } from "#desktop/local/services.ts"
import { scratchFolder } from "#test/scratch.ts"

const USAGE = "/writing/me/usage/tokens"
const REFRESH = "/auth/v1/token?grant_type=refresh_token"

/**
 * Port 0 lets the system pick a free port, so several servers can run within one test. Passing the
 * directory of an earlier call gives services that share its stored key and data. The server
 * closes before the services, because its routes use them.
 */
async function open({ directory = join(scratchFolder(), "local"), more = (_: Services): Route[] => [] } = {}) {
  const services = openServices(directory)
  const routes = [...more(services), ...localRoutes(services)]
  const { url, close } = await listen({ port: 0, routes, authenticate: services.tokens.userOf })
  onTestFinished(async () => {
    await close()
    await services.close()
  })
  const session = services.tokens.issue()

  async function call(path: string, { token = session.access_token, ...init }: RequestInit & { token?: string } = {}) {
    // The headers come after `init`, so they replace any that a caller passes. Tests that need
    // other headers must send the request themselves.
    const answer = await fetch(url + path, { ...init, headers: { authorization: `Bearer ${token}` } })
    return { status: answer.status, body: await answer.json() }
  }
  const post = (path: string, body: unknown) => call(path, { method: "POST", body: JSON.stringify(body) })
  return { ...services, url, session, call, post }
}

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test("requests from web pages, through other host names or without a valid token are refused, without CORS headers", async () => {
  const { url, session } = await open()
  // These services have their own directory, so their tokens are well formed but not valid for the
  // first ones.
  const stranger = await open()
  const bearer = (token: string) => ({ authorization: `Bearer ${token}` })
  const own = bearer(session.access_token)
  const [header, payload, signature] = session.access_token.split(".")
  // A payload with a far later expiry. It is sent with the signature of the original payload, so
  // it must be refused.
  const longer = Buffer.from(JSON.stringify({ sub: session.user.id, exp: 2 ** 40 })).toString("base64url")
  // A foreign origin or host gives 403 even with a valid token, and also on the refresh route,
  // which is called without one. Browsers send the origin "null" for sandboxed frames, for
  // example. An unknown path gives 401 without a token and 404 with one, so a caller without a
  // token can't find out which routes exist.
  const cases: [method: string, path: string, headers: Record<string, string>, status: number][] = [
    ["GET", USAGE, own, 200],
    ["GET", USAGE, { ...own, origin: "https://evil.test" }, 403],
    ["GET", USAGE, { ...own, origin: "null" }, 403],
    ["GET", USAGE, { ...own, host: `evil.test:${new URL(url).port}` }, 403],
    ["OPTIONS", USAGE, { origin: "https://evil.test" }, 403],
    ["POST", REFRESH, { origin: "https://evil.test" }, 403],
    ["GET", USAGE, { cookie: `token=${session.access_token}` }, 401],
    ["GET", USAGE, bearer(session.refresh_token), 401],
    ["GET", USAGE, bearer(stranger.session.access_token), 401],
    ["GET", USAGE, bearer(`${header}.${longer}.${signature}`), 401],
    ["GET", USAGE, bearer(`${header}.${payload}.`), 401],
    ["GET", "/nothing", {}, 401],
    ["GET", "/nothing", own, 404],
    ["POST", "/writing/documents", own, 501]
  ]
  for (const [method, path, headers, status] of cases) {
    // `request` sends the Host and Origin headers as given here. `resume()` below discards the
    // body, so that the connection can finish.
    const [answer]: IncomingMessage[] = await once(request(url + path, { method, headers }).end(), "response")
    expect([method, path, headers, answer?.resume().statusCode]).toEqual([method, path, headers, status])
    expect(Object.keys(answer?.headers ?? {}).join()).not.toContain("access-control")
  }
})

test("after a restart, an expired session is renewed with its refresh token, and with no other token", async () => {
  const { directory, session } = await open()
  // Only the date is faked, because the HTTP requests need working timers. The clock stands
  // exactly at the expiry, which is in seconds, and the token must already count as expired then.
  vi.useFakeTimers({ toFake: ["Date"], now: session.expires_at * 1000 })
  const { call, post } = await open({ directory })
  expect((await call(USAGE, { token: session.access_token })).status).toBe(401)
  for (const token of ["", "a.b", session.access_token])
    expect(await post(REFRESH, { refresh_token: token })).toMatchObject({
      status: 400,
      body: { error: "invalid_grant" }
    })

  const renewed = await post(REFRESH, { refresh_token: session.refresh_token })
  const { access_token: token } = z.object({ access_token: z.string() }).parse(renewed.body)
  expect(renewed.body).toMatchObject({ user: session.user })
  expect((await call(USAGE, { token })).status).toBe(200)
})

test("the key file is private, and signing in works with a damaged key or database", async () => {
  // The key file is empty and the database has no SQLite header, so opening has to replace both.
  // The size check below shows that a 32-byte key was written.
  const directory = scratchFolder({ key: "", "local.db": "not a database, but long enough to be read as one" })
  vi.spyOn(console, "warn").mockImplementation(() => undefined)
  const { call } = await open({ directory })
  expect((await call(USAGE)).status).toBe(200)
  // The mask drops the file type bits from the mode and leaves the permissions.
  expect([directory, join(directory, "key")].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
  expect(statSync(join(directory, "key")).size).toBe(32)
})

test("the date of an activity is the date in Shanghai", async () => {
  const { post } = await open()
  const dayOf = async (time: string) => (await post("/desktop/activity", { observed_at: time })).body
  // Shanghai is at UTC+8, so its day begins at 16:00 UTC. The first time is 23:59:59.999 on 28
  // February there, and the next one, a millisecond later, is midnight on 1 March.
  expect(await dayOf("2026-02-28T15:59:59.999Z")).toEqual({ activity_date: "2026-02-28" })
  expect(await dayOf("2026-02-28T16:00:00.000Z")).toEqual({ activity_date: "2026-03-01" })
  expect(await dayOf("yesterday")).toEqual({ error: "invalid", message: "Invalid observed_at" })
})

test("a file's signed address works without a token, only for this file, and blocks its scripts", async () => {
  const picture = new Blob(["<svg/>"], { type: "image/svg+xml" })
  const { url, files } = await open({ more: ({ files }) => [files.route("latex-assets", () => picture)] })
  // The name has a slash, a space, "#", "%" and Chinese characters, which would all change or
  // break the address if they weren't encoded. The address starts with a fixed base, which is
  // replaced by that of the test's server.
  const address = files.address("latex-assets", { id: "p1", name: "图/结果 #1%.svg" }).replace(LOCAL_BACKEND, url)
  const answer = await fetch(address)
  expect(await answer.text()).toBe("<svg/>")
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    "content-type": "image/svg+xml",
    "content-security-policy": "sandbox",
    "x-content-type-options": "nosniff"
  })
  // The signature stays the same while the id or the extension changes, so it no longer fits.
  for (const other of [address.replace("/p1/", "/p2/"), address.replace(".svg", ".png")])
    expect((await fetch(other)).status).toBe(404)
})

test("a route gets decoded parameters and form files, and invalid or oversized requests get an error response", async () => {
  const upload = route("PUT", "/projects/{id}/files/{*path}", async ({ params, form }) => {
    const { files } = await form(MEBIBYTE)
    return { ...params, name: files[0]?.name }
  })
  const { call } = await open({ more: () => [upload] })
  // Only the prefix is encoded here. The path goes out as given, so that a test can send a
  // malformed escape; encoding it again would turn "%E7" into the valid "%25E7".
  const put = (path: string, body: FormData | string) =>
    call(encodeURI("/projects/甲/files/") + path, { method: "PUT", body })
  const formOf = (bytes: number) => {
    const form = new FormData()
    form.set("file", new File([new Uint8Array(bytes)], "方法.tex"))
    return form
  }
  expect((await put(encodeURI("章节/a b.tex"), formOf(9))).body).toEqual({
    id: "甲",
    path: "章节/a b.tex",
    name: "方法.tex"
  })
  // E7 begins a three-byte UTF-8 character, so alone it can't be decoded. The next request has a
  // plain text body instead of a form, and the one after it sends 20 MiB to a route that accepts 1
  // MiB.
  expect((await put("%E7", formOf(9))).status).toBe(400)
  expect((await put("a", "no form")).status).toBe(400)
  expect((await put("a", formOf(20 * MEBIBYTE))).status).toBe(413)
  // The server must still answer after it has refused the large upload.
  expect((await call(USAGE)).status).toBe(200)
})

test("an unexpected error is logged without the request's path, and its details are not sent to the client", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => undefined)
  const broken = route("GET", "/files/{signature}", () => writeFileSync("/no/such/folder", ""))
  const { call } = await open({ more: () => [broken] })
  expect(await call("/files/secret")).toEqual({
    status: 500,
    body: { error: "internal", message: "The local services failed" }
  })
  // The log has the route's pattern in place of the requested path, since the real path would
  // contain the signature.
  expect(logged.mock.calls).toEqual([["GET /files/{signature}", expect.objectContaining({ code: "ENOENT" })]])
})
