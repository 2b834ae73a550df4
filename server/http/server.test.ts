/*
 * Checks how the server answers over real connections: errors, credentials, CORS, compression,
 * folder names, and how it starts and stops. Each test starts a listener with `listenWith`, gives
 * it mocked services where it needs them, and sends requests with `call`, or with `open` where it
 * reads the stream itself. Many tests loop over a table of cases against one listener, so the
 * cases share its state. `it.live` runs them on the real clock. They also share the temporary
 * folder `root` and, through `OwnServer`, one entry that belongs to the whole process.
 */
import { once } from "node:events"
import { mkdirSync, mkdtempSync, realpathSync } from "node:fs"
import { connect } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { buffer, text } from "node:stream/consumers"
import { setImmediate } from "node:timers/promises"
import { gunzipSync } from "node:zlib"
import { assert, it } from "@effect/vitest"
import { Cause, Effect, Exit, Layer, Logger } from "effect"
import { createKestruneClient } from "#common/client/client.ts"
import { NamedError } from "#common/records/named-error.ts"
import type { Workspace } from "#common/records/workspace.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { ConfigJsonError } from "#server/config/error.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { ModelNotFoundError } from "#server/provider/error.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { OwnServer } from "#server/runtime/own-server.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionStatus } from "#server/session/status.ts"
import { call, listenWith, open, sessionIn, sessionsWith } from "#test/listener.ts"

/**
 * The temporary folder of the system can be a symbolic link. Its real path is used because tests
 * compare it, as text, with paths that the server returns.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), "http-")))

it.live("explains what is invalid in a request", () =>
  Effect.gen(function* () {
    // Collects the messages and causes of all requests in this test, so that the end can check
    // both what was logged and what was not.
    const log: unknown[] = []
    const services = Layer.mergeAll(
      Logger.layer([Logger.make(({ message, cause }) => log.push(message, Cause.pretty(cause)))]),
      sessionsWith(sessionIn(root)),
      Layer.mock(SessionTodo, { get: () => Effect.die(new Error("no such table: todo")) }),
      Layer.mock(Config, {
        suitsFirstRuntime: () => Effect.succeed(true),
        getPublic: () => Effect.die(new ConfigJsonError({ path: "/kestrune.json", message: "a comma" }))
      })
    )
    const { url } = yield* listenWith(services)
    // Builds the expected body for a request that doesn't fit its schema, where `kind` names the
    // part that was wrong.
    const bad = (kind: string) => ({ name: "BadRequest", data: { kind } })
    // `ses_1` exists and `ses_2` doesn't, so the cases also fix the order of the checks. A bad
    // `before` for `ses_2` gives 400 and not 404: the cursor is checked before the session is
    // looked up. The string body is broken JSON, and the folder `gone` is never created.
    const cases = [
      ["GET", "/nowhere?auth_token=secret", undefined, 404, ""],
      [
        "GET",
        "/session/ses_2",
        undefined,
        404,
        { name: "NotFoundError", data: { message: "Session not found: ses_2" } }
      ],
      ["POST", "/session/ses_2/abort", undefined, 404, { name: "NotFoundError" }],
      ["GET", "/session/ses_1/message?limit=two", undefined, 400, bad("Query")],
      ["GET", "/session/ses_1/message?limit=2&before=nonsense", undefined, 400, ""],
      ["GET", "/session/ses_2/message?before=e30", undefined, 400, ""],
      ["POST", "/session/ses_2/message", { parts: [] }, 404, { name: "NotFoundError" }],
      ["POST", "/session/ses_1/message", { messageID: "", parts: [] }, 400, bad("Payload")],
      ["GET", "/session?workspace=x", undefined, 400, { _tag: "InvalidRequestError", field: "workspace" }],
      ["POST", "/session?workspace=wrk_1", undefined, 404, { data: { message: "Workspace not found: wrk_1" } }],
      ["POST", "/session/ses_1/message", { parts: 5 }, 400, bad("Payload")],
      ["POST", "/session", "{broken", 400, bad("Payload")],
      ["PUT", "/auth/lab", { type: "magic" }, 400, bad("Payload")],
      ["POST", "/log", { service: "page", level: "warning", message: "" }, 400, bad("Payload")],
      ["GET", `/session?directory=${root}/gone`, undefined, 400, { name: "BadRequest" }],
      [
        "GET",
        "/config",
        undefined,
        400,
        { name: "ConfigJsonError", data: { path: "/kestrune.json", message: "a comma" } }
      ]
    ] as const
    for (const [method, path, body, status, expected] of cases) {
      const answer = yield* call(url + path, { method, body })
      assert.strictEqual(answer.status, status, `${method} ${path}`)
      // Compares only the listed fields, so an answer may hold more, such as a message that a case
      // leaves out.
      assert.containSubset(answer.body, expected)
    }

    // An unexpected defect must not show its text to the client. The answer holds a general
    // message and a reference, and the log holds the same reference beside the real error.
    const { status, body } = yield* call(`${url}/session/ses_1/todo`)
    assert.strictEqual(status, 500)
    assert.match(body.data.ref, /^err_[0-9a-f]{8}$/)
    const message = "Unexpected server error. Check server logs for details."
    // The reference differs each time, so it is taken from the answer itself. The comparison is
    // strict here, so any further field would make the test fail.
    assert.deepStrictEqual(body, { name: "UnknownError", data: { message, ref: body.data.ref } })
    assert.include(JSON.stringify(log), body.data.ref)
    assert.include(JSON.stringify(log), "no such table: todo")
    // The first case sent a token in its query. As the log has gathered entries since then, this
    // check has to come after all requests.
    assert.notInclude(JSON.stringify(log), "secret")
  })
)

it.live("returns the declared errors of a route, and reports a full disk", () =>
  Effect.gen(function* () {
    // The cause must stay inside the server: the strict comparison below expects provider, model
    // and message, and nothing else.
    const noModel = new ModelNotFoundError({ providerID: "lab", modelID: "m9", cause: "a secret" })
    // The real reason lies one level down, as the `cause` of the error that the service dies with.
    // The server has to follow the chain to see that the disk is full.
    const diskFull = Object.assign(new Error("no space"), { code: "ENOSPC", path: "/data/auth.json" })
    const { url } = yield* listenWith(
      Layer.mergeAll(
        sessionsWith(sessionIn(root)),
        Layer.mock(SessionPrompt, { prompt: () => Effect.fail(noModel) }),
        Layer.mock(SessionTodo, { get: () => Effect.die(new NamedError.Unknown({ message: "a secret" })) }),
        Layer.mock(Auth, {
          revision: () => 0,
          remove: () => Effect.die(new Error("cannot write", { cause: diskFull }))
        })
      )
    )
    const prompt = yield* call(`${url}/session/ses_1/message`, { method: "POST", body: { parts: [] } })
    const data = { providerID: "lab", modelID: "m9", message: "Model not found: lab/m9." }
    // The mock returns this error as an expected failure, so the client gets its name and data
    // with status 400.
    assert.deepStrictEqual([prompt.status, prompt.body], [400, { name: "ProviderModelNotFoundError", data }])
    // An unknown error that arrives as a defect counts as unexpected although it is a named one,
    // so the status is 500.
    assert.strictEqual((yield* call(`${url}/session/ses_1/todo`)).status, 500)

    // The key is 317 characters long before it is encoded, and contains slashes. It must still
    // arrive as one path parameter, neither cut, nor split, nor refused for its length.
    const longKey = encodeURIComponent(`https://lab.test/${"a".repeat(300)}`)
    const { status, body } = yield* call(`${url}/auth/${longKey}`, { method: "DELETE" })
    assert.deepStrictEqual([status, body.name], [507, "DiskFullError"])
    // The message names the folder that holds the file: `/data/auth.json` gives `/data`.
    assert.include(body.data.message, "The disk that holds /data is full")
  })
)

it.live("lists the running sessions of a folder or a workspace, or of all folders", () =>
  Effect.gen(function* () {
    // The cast allows a record with only some of the fields.
    const workspace = { id: "wrk_1", type: "worktree", name: "a", projectID: "p", timeUsed: 0 } as Workspace
    const { url } = yield* listenWith(
      Layer.mergeAll(
        Layer.mock(SessionStatus, {
          // The two methods differ in `ses_2`, so the answer shows which of them the route called.
          list: () => Effect.succeed({ ses_1: { type: "busy" } }),
          listAll: () => Effect.succeed({ ses_1: { type: "busy" }, ses_2: { type: "busy" } })
        }),
        Layer.mock(WorkspaceService, {
          status: () => [],
          get: () => Effect.succeed(workspace),
          target: () => Effect.succeed({ type: "local", directory: root })
        })
      )
    )
    // Without a query the sessions of all folders are listed. The workspace points to `root` as a
    // local folder, and so must give the same result as naming that folder.
    for (const [query, expected] of [
      ["", ["ses_1", "ses_2"]],
      [`?directory=${root}`, ["ses_1"]],
      ["?workspace=wrk_1", ["ses_1"]]
    ] as const) {
      const { body } = yield* call(`${url}/session/status${query}`)
      assert.deepStrictEqual(Object.keys(body), [...expected], query)
    }
  })
)

it.live("refuses a request without credentials before it reads the body", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(undefined, { password: "p" })
    // A ticket doesn't open an ordinary route, and an empty one doesn't open a terminal either. An
    // unknown path gives 401 and not 404, so it doesn't tell which routes exist. The icon alone
    // needs no credentials, and only for GET; its 404 shows that the request got past the check.
    const cases = [
      ["GET", "/nowhere", 401],
      ["GET", "/session?ticket=x", 401],
      ["GET", "/pty/pty_1/connect?ticket=", 401],
      ["POST", "/favicon.ico", 401],
      ["GET", "/favicon.ico", 404]
    ] as const
    for (const [method, path, status] of cases) {
      assert.strictEqual((yield* call(url + path, { method })).status, status, `${method} ${path}`)
    }
    // Announces nine bytes and sends one. A server that waited for the rest of the body would not
    // get to its answer, so the 401 shows that credentials are checked first.
    const unfinished = yield* call(`${url}/session`, { method: "POST", headers: { "content-length": "9" }, body: "{" })
    assert.strictEqual(unfinished.status, 401)
  })
)

it.live(
  "answers a request on a reused connection after the server was blocked",
  () =>
    Effect.gen(function* () {
      const { url } = yield* listenWith()
      yield* Effect.promise(async () => {
        const socket = connect(Number(new URL(url).port), "127.0.0.1")
        // Ends after the host line, without the empty line that completes a request. The first
        // write adds that line; the second adds a header that makes the server close the
        // connection, without which reading to the end below would not finish.
        const request = "GET /global/health HTTP/1.1\r\nHost: localhost\r\n"
        socket.write(`${request}\r\n`)
        // Waits until the first answer has arrived but doesn't take it from the socket, so the
        // final read gets both answers.
        await once(socket, "readable")
        // Lets the event loop finish its current turn, so that the server is done with the first
        // request before the second is sent.
        await setImmediate()
        socket.write(`${request}Connection: close\r\n\r\n`)
        // The server runs in the same thread, so this wait of 6.2 seconds blocks both. Nothing
        // changes or notifies the array, so the wait ends by its timeout. Meanwhile the second
        // request lies unread while the timers of the server fall due, and the server must still
        // answer it and not close the connection as idle.
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 6200)
        // Two answers must be there. The `s` flag lets the dot match line breaks, as the text
        // holds the headers of both.
        assert.match(await text(socket), /healthy.*healthy/s)
      })
    }),
  300_000
)

it.live("serves requests inside the process without a socket or credentials, as long as it listens", () =>
  Effect.gen(function* () {
    // Two listeners run at once, and the later one is the server of the process. Stopping the
    // earlier one must not remove that entry.
    const earlier = yield* listenWith()
    const listener = yield* listenWith(sessionsWith(sessionIn(root)), { password: "p" })
    yield* earlier.stop()
    assert.strictEqual(OwnServer.url(), listener.url)

    // The host in `baseUrl` is never contacted, because `fetch` hands each request to the server
    // inside the process. The listener demands a password, yet the client has none.
    const client = createKestruneClient({ baseUrl: "http://localhost", fetch: OwnServer.fetch, directory: root })
    // Returns the event stream while it is still open. It is read only after the listener has
    // stopped.
    const { body } = yield* Effect.promise(async () => {
      assert.strictEqual((await client.session.get({ sessionID: "ses_1" })).data?.title, "苍鹭")
      assert.containSubset((await client.session.get({ sessionID: "ses_2" })).error, { name: "NotFoundError" })
      assert.isTrue((await client.app.log({ service: "plugin", level: "info", message: "好" })).data)
      return OwnServer.request("/global/event")
    })
    // This request goes through the socket and so needs credentials, here as the encoded user and
    // password in the query. It causes the second event that the stream has to contain.
    yield* call(`${listener.url}/global/dispose?auth_token=${btoa("kestrune:p")}`, { method: "POST" })
    yield* listener.stop()
    // Reading to the end finishes only if stopping closed the stream. The pattern also demands
    // that the events come in this order.
    assert.match(yield* Effect.promise(() => text(body!)), /server.connected.*global.disposed/s)
    assert.isUndefined(OwnServer.url())
  })
)

it.live("accepts all spellings of a folder's path", () =>
  Effect.gen(function* () {
    // Each part of the name catches a different mistake: `%41` would become `A` if the path were
    // decoded once too often, `+` could turn into a space, and the last characters are not ASCII.
    const odd = join(root, "100%41 a+b 论文")
    // This name is not valid percent encoding, so decoding it fails. Sent as a plain header, it
    // has to be taken as it stands.
    const percent = join(root, "100% sure")
    mkdirSync(odd)
    mkdirSync(percent)
    const { url } = yield* listenWith()
    const named = (directory: string) => `?${new URLSearchParams({ directory })}`
    // The query wins if both query and header name a folder, as the fourth case shows. With
    // neither, the folder is that of the process.
    const cases = [
      [named(odd), {}, odd],
      ["", { "x-kestrune-directory": encodeURIComponent(odd) }, odd],
      ["", { "x-kestrune-directory": percent }, percent],
      [named(percent), { "x-kestrune-directory": encodeURIComponent(odd) }, percent],
      ["", {}, process.cwd()]
    ] as const
    for (const [query, headers, directory] of cases) {
      assert.strictEqual((yield* call(`${url}/path${query}`, { headers })).body.directory, directory)
    }
  })
)

it.live("sends CORS headers for known origins with every response", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(sessionsWith(), { password: "p" })
    const origin = "http://localhost:5173"
    const login = { authorization: `Basic ${btoa("kestrune:p")}` }
    const requestHeaders = { origin, "access-control-request-method": "PATCH" }
    // A browser sends no credentials with a preflight request, so it must succeed although the
    // server has a password.
    const preflight = yield* call(`${url}/session`, { method: "OPTIONS", headers: requestHeaders })
    assert.strictEqual(preflight.status, 204)
    assert.match(preflight.headers["access-control-allow-methods"]!, /PATCH/)
    assert.match(preflight.headers["access-control-allow-headers"]!, /x-kestrune-directory/)

    // Errors need the headers as well: without them a browser hides the answer from the page,
    // which then can't tell a 401 from a broken connection.
    const cases = [
      [200, "/session", login],
      [401, "/session", {}],
      [404, "/session/ses_2", login],
      [500, "/agent", login]
    ] as const
    for (const [status, path, headers] of cases) {
      const known = yield* call(url + path, { headers: { ...headers, origin } })
      assert.strictEqual(known.status, status)
      assert.strictEqual(known.headers["access-control-allow-origin"], origin)
      // The header depends on the origin, so a cache must not give the answer for one origin to
      // another.
      assert.match(known.headers["vary"]!, /origin/i)
      // A foreign origin is told nothing, by leaving the header out; the browser then keeps the
      // answer from that page.
      const foreign = yield* call(url + path, { headers: { ...headers, origin: "http://evil.test" } })
      assert.isUndefined(foreign.headers["access-control-allow-origin"])
    }
  })
)

it.live("compresses long responses if the client supports it", () =>
  Effect.gen(function* () {
    // Fifty sessions make the list long enough to be compressed.
    const many = Array.from({ length: 50 }, (_, index) => sessionIn(root, `ses_${index}`))
    const { url } = yield* listenWith(sessionsWith(...many))
    // `q=0` rules out gzip although it is named, so deflate is chosen. For a client that takes
    // only `br` the answer stays as it is, and so does the answer to HEAD, which has no body.
    const cases = [
      ["GET", "gzip, deflate", "gzip"],
      ["GET", "br, gzip;q=0, deflate;q=0.5", "deflate"],
      ["GET", "br", undefined],
      ["HEAD", "gzip", undefined]
    ] as const
    for (const [method, accepted, encoding] of cases) {
      const answer = yield* call(`${url}/session`, { method, headers: { "accept-encoding": accepted } })
      assert.strictEqual(answer.headers["content-encoding"], encoding, `${method} ${accepted}`)
    }
    // The header alone doesn't prove that the body is intact, so the raw bytes are unpacked here
    // and the sessions counted.
    const answer = yield* Effect.promise(() => open(`${url}/session`, { headers: { "accept-encoding": "gzip" } }))
    const bytes = yield* Effect.promise(() => buffer(answer))
    assert.lengthOf(JSON.parse(gunzipSync(bytes).toString()), 50)
  })
)

it.live("does not start on a port that is taken", () =>
  Effect.gen(function* () {
    const { port } = yield* listenWith()
    // `flip` swaps failure and success, so the test also fails if the second listener does start.
    const failure = yield* Effect.flip(listenWith(undefined, { port }))
    assert.strictEqual(errorMessage(failure), `Cannot listen on 127.0.0.1:${port}: another program uses that port.`)
  })
)

it.live("stops with streams, waiting requests and idle connections open", () =>
  Effect.gen(function* () {
    // The list never returns, so a request for it is still waiting when the listener stops.
    const listener = yield* listenWith(Layer.mock(Session, { list: () => Effect.never }))
    const streams = yield* Effect.promise(() =>
      Promise.all(["/event", "/global/event"].map((path) => open(listener.url + path)))
    )
    // Starts the request and doesn't wait for it. The promise yields an exit, so the broken
    // connection becomes a value to check later and not an unhandled rejection.
    const waiting = Effect.runPromiseExit(call(`${listener.url}/session`))
    const idle = connect(listener.port, "127.0.0.1")
    // The server may reset this connection when it stops. Without a listener for `error`, that
    // would end the test process.
    yield* Effect.promise(() =>
      once(
        idle.on("error", () => {}),
        "connect"
      )
    )

    // A second stop during the first must finish as well, without an error.
    yield* Effect.all([listener.stop(), listener.stop()], { concurrency: "unbounded" })
    // The streams have to end for their text to be complete, so this would hang if stopping left
    // them open.
    for (const stream of streams) assert.match(yield* Effect.promise(() => text(stream)), /server.connected/)
    assert.isTrue(Exit.isFailure(yield* Effect.promise(() => waiting)))
    // Starting again on the same port shows that it was really released.
    yield* listenWith(undefined, { port: listener.port })
  })
)
