/*
 * Runs the client against a local test cloud, which answers by method and path and records the
 * requests it receives. The tests cover how answers become values or errors, who ends a request,
 * and when a refused token is renewed. Managed clients get newer tokens from outside, through
 * adopt or renewRefusedToken, while standalone ones refresh their own. Counts of recorded requests
 * show what was repeated and what was never sent.
 */
import { once } from "node:events"
import { test as base, expect, vi } from "vitest"
import { recordOf } from "#common/json.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { type Cloud, openCloud } from "#test/cloud/cloud.ts"

/**
 * Each test that asks for it gets its own cloud, which is disposed of once the test has finished
 * with it.
 */
const test = base.extend<{ cloud: Cloud }>({
  // oxlint-disable-next-line no-empty-pattern -- Vitest reads a fixture's needs from this pattern.
  async cloud({}, use) {
    await using cloud = await openCloud()
    await use(cloud)
  }
})

const status = (status: number, headers = {}) => new Response(null, { status, headers })

/** Returns an answer whose body has begun. */
function streaming(type: string) {
  // The writer is returned unclosed, so the body stays open until a test writes more or the
  // request is ended.
  const { readable, writable } = new TransformStream<string, string>()
  const writer = writable.getWriter()
  void writer.write("[")
  const response = new Response(readable.pipeThrough(new TextEncoderStream()), { headers: { "content-type": type } })
  return { response, writer }
}

test("a request returns the value of the answer, or an error that says what is wrong", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  // Only an object with a success field is unwrapped: { data: 5 } is returned whole. The text of
  // the 409 answer, which looks like a database query, must not appear in the message.
  for (const [answer, outcome] of [
    [status(204), { value: null }],
    [{ success: true, data: 5 }, { value: 5 }],
    [{ data: 5 }, { value: { data: 5 } }],
    [{ success: false, data: 5 }, { message: "Quorvel拒绝了本次操作" }],
    [new Response("<html>"), { message: "Quorvel返回了无效 JSON" }],
    [status(401), { code: "login" }],
    [
      Response.json({ message: "SELECT …" }, { status: 409 }),
      { code: "service", status: 409, message: "Quorvel接口失败（HTTP 409）" }
    ],
    [status(302, { location: "/elsewhere" }), { code: "network" }]
  ] as const) {
    cloud.answer("GET", "/x", () => answer)
    const result = await client.request("GET", "/x").then(
      (value) => ({ value }),
      (error: unknown) => error
    )
    expect(result).toMatchObject(outcome)
  }
  // Eight cases make eight requests, so none was repeated and the redirect to /elsewhere wasn't
  // followed.
  expect(cloud.requests.map(({ path }) => path)).toEqual(Array(8).fill("/x"))
})

test("a refusal by the local services keeps its reason", async ({ cloud }) => {
  const transport = withLocalServices(fetch, { QUORVEL_LOCAL_URL: cloud.url })
  const client = await signedInClient(cloud, { backend: LOCAL_BACKEND, fetch: transport })
  const { id } = recordOf(await client.ecosystem("latex.create", { title: "论文", engine: "xelatex" }))
  // The test cloud itself is the local service here. Main.tex collides with the main.tex that the
  // new project already has, and the reason must survive in the error.
  await expect(
    client.ecosystem("latex.create_file", { project_id: id, path: "Main.tex", content: "" })
  ).rejects.toThrow("（HTTP 409）：Main.tex 与已有的 main.tex 只有大小写不同")
})

test("only the request's own limit is reported as a time-out, even while the body is read", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  // The first path never sends headers, and the second sends them but never finishes its body. The
  // limit has to cover both phases.
  cloud.answer("GET", "/silent", ({ signal }) => once(signal, "abort"))
  cloud.answer("GET", "/slow", () => streaming("application/json").response)
  for (const path of ["/silent", "/slow"]) {
    await expect(client.request("GET", path, { timeoutMs: 200 })).rejects.toMatchObject({ code: "timeout" })
    const signal = AbortSignal.timeout(200)
    // Compares by identity: the caller's own time-out must come back as the very reason of its
    // signal, not as an error with the code "timeout".
    expect(await client.request("GET", path, { signal }).catch((error: unknown) => error)).toBe(signal.reason)
  }
})

test("a refusal that isn't read ends its request by the signal, because cancelling the body may not do it", async ({
  cloud
}) => {
  // Keeps the signal that the client gave to fetch, to see afterwards that the client aborted it
  // after the refusal.
  const signals: (AbortSignal | null | undefined)[] = []
  const refuse: typeof fetch = async (_, init) => {
    signals.push(init?.signal)
    return new Response("…", { status: 409 })
  }
  const client = await signedInClient(cloud, { fetch: refuse })
  await expect(client.request("GET", "/x")).rejects.toMatchObject({ status: 409 })
  expect(signals.map((signal) => signal?.aborted)).toEqual([true])
})

test("a form is sent as multipart, and gets more time", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  // The answer takes 50 ms although the request allows 1 ms, so this succeeds only if a form gets
  // a longer limit.
  cloud.answer("POST", "/x", () => new Promise((answer) => setTimeout(answer, 50, [])))
  const payload = new FormData()
  payload.set("file", new Blob(["正文"]), "论文.tex")
  await client.request("POST", "/x", { payload, timeoutMs: 1 })
  expect(cloud.requests[0]?.headers["content-type"]).toMatch(/^multipart\/form-data; boundary=/)
})

test("managed: a refused read is repeated with a newer stored token, and a write is not", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  for (const method of ["GET", "POST"] as const) {
    cloud.answer(method, "/x", () => "again")
    // The first request removes this answer, stores a newer sign-in and then gets 401. A repeated
    // request would therefore reach the "again" registered before it.
    const undo: () => void = cloud.answer(
      method,
      "/x",
      () => (undo(), client.adopt(signIn(cloud)).then(() => status(401)))
    )
  }
  expect(await client.request("GET", "/x")).toBe("again")
  await expect(client.request("POST", "/x")).rejects.toMatchObject({ code: "login" })
  // Two different authorization headers show that the repeated read used the newer token. With the
  // single write that makes three requests.
  expect(new Set(cloud.seen("GET", "/x").map(({ headers }) => headers.authorization)).size).toBe(2)
  expect(cloud.requests).toHaveLength(3)
})

test("managed: a token that is refused before its time is renewed once, and the request repeated, unless it proposes edits", async ({
  cloud
}) => {
  // Stands in for the owner of the sign-in: it stores a new one and returns true to say that a
  // repeat is worthwhile. It may use client before its declaration because it runs only later.
  const renewRefusedToken = vi.fn(async () => (await client.adopt(signIn(cloud)), true))
  const client = await signedInClient(cloud, { renewRefusedToken })
  const send = async (method: "GET" | "POST", path: string) => {
    // Revokes the stored token before sending, so each call starts with one that looks valid but
    // is refused.
    cloud.revoke((await client.load()).access)
    return client.request(method, path).catch((error: QuorvelError) => error.code)
  }
  const edits = "/latex/projects/p/native-tools"
  for (const path of ["/x", edits]) cloud.answer("POST", path, () => "done")
  cloud.answer("GET", "/closed", () => status(401))
  // The array is evaluated from left to right, so the count is read after the request has ended.
  // It rises to 1, then to 2 for /closed, which refuses the new token as well and isn't renewed
  // again. It stays at 2 for the edits.
  expect([await send("POST", "/x"), renewRefusedToken.mock.calls.length]).toEqual(["done", 1])
  expect([await send("GET", "/closed"), renewRefusedToken.mock.calls.length]).toEqual(["login", 2])
  expect([await send("POST", edits), renewRefusedToken.mock.calls.length]).toEqual(["login", 2])

  // Without a renewal the refusal stands as "login". If the renewal itself fails, its own error is
  // passed on.
  renewRefusedToken.mockResolvedValue(false)
  expect(await send("GET", "/x")).toBe("login")
  renewRefusedToken.mockRejectedValue(new QuorvelError("timeout", ""))
  expect(await send("GET", "/x")).toBe("timeout")
})

test("managed: nothing is sent for another account, and nothing returned after a switch", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  const changed = { code: "account-changed" }
  // The client is signed in to another account than the one requested, and must notice before
  // anything is sent.
  await expect(client.request("GET", "/x", { userID: "user-2" })).rejects.toMatchObject(changed)
  expect(cloud.requests).toEqual([])

  const hungUp = Promise.withResolvers()
  // The account changes while the request is under way. The body has begun but never ends, so
  // hungUp resolves only if the client drops the connection.
  cloud.answer("GET", "/x", async ({ signal }) => {
    signal.addEventListener("abort", hungUp.resolve)
    await client.adopt(signIn(cloud, { userID: "user-2" }))
    return streaming("application/json").response
  })
  await expect(client.request("GET", "/x")).rejects.toMatchObject(changed)
  await hungUp.promise

  const { response, writer } = streaming("application/pdf")
  cloud.answer("GET", "/pdf", () => response)
  const reader = (await client.download("GET", "/pdf")).body!.getReader()
  // The client already belongs to user-2 since the previous step, so this is merely a new sign-in
  // to the same account and the download continues. The logout after it ends the download at the
  // next read.
  await client.adopt(signIn(cloud, { userID: "user-2" }))
  expect(await reader.read()).toMatchObject({ done: false })
  await client.logout()
  void writer.write("more")
  await expect(reader.read()).rejects.toMatchObject(changed)
})

test.for([true, false])("a JSON answer is not accepted as a file (managed: %s)", async (managed, { cloud }) => {
  const client = await signedInClient(cloud, { managed })
  cloud.answer("GET", "/x", () => ({ success: true, data: 1 }))
  await expect(client.download("GET", "/x")).rejects.toThrow("Quorvel导出未返回文件")
})

test("standalone: an expired token is renewed once for all waiting requests", async ({ cloud }) => {
  const client = await signedInClient(cloud, { managed: false })
  const refreshes = () => cloud.seen("POST", "/auth/v1/token")
  // The token has already expired, so the client knows this before it sends anything.
  await client.adopt(signIn(cloud, { secondsLeft: -1, refresh: "old" }))
  const before = await client.load()
  // A request that proposes edits fails here without using the refresh token.
  await expect(client.request("POST", "/latex/projects/1/native-tools")).rejects.toMatchObject({ code: "login" })
  expect(refreshes()).toEqual([])

  await Promise.all([client.usage(), client.usage(), client.usage()])
  expect(refreshes()).toMatchObject([{ body: { refresh_token: "old" }, headers: { apikey: "public-key" } }])
  const after = await client.load()
  // A refresh replaces the refresh token but keeps the generation, as the account is still the
  // same.
  expect([after.generation, after.refresh === "old"]).toEqual([before.generation, false])

  cloud.answer("GET", "/x", () => status(401))
  await expect(client.request("GET", "/x")).rejects.toMatchObject({ code: "login" })
  // A fresh token that is refused causes one more refresh, the second in total, and then the
  // request gives up.
  expect(refreshes()).toHaveLength(2)

  const last = await client.load()
  cloud.answer("POST", "/auth/v1/token", () => ({ access_token: "half" }))
  await expect(client.request("GET", "/x")).rejects.toThrow("续期未返回有效凭证")
  // The refresh answered without a complete set of tokens. The stored sign-in must remain as it
  // was, not be overwritten with half of a new one.
  expect(await client.load()).toEqual(last)
})
