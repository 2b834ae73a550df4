import { once } from "node:events"
import { mkdtempSync, realpathSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { vi } from "vitest"
import { WebSocket } from "ws"
import { createSdkForServer } from "#common/client/client.ts"
import { Config } from "#server/config/config.ts"
import type { Listener } from "#server/http/server.ts"
import { Pty } from "#server/project/pty/pty.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { listenWith } from "#test/listener.ts"
import { isRunning } from "#test/programs.ts"

/**
 * The real path is needed because the temporary folder can be behind a symbolic link, and a test
 * compares this path with the shell's $PWD. The space and the non-ASCII characters check that
 * paths survive queries and the shell.
 */
const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), "终端 ")))
/**
 * Polls for up to 60 seconds, as programs and sockets react at their own pace.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, 60_000)
const password = "密码"

const withTerminals = (test: (tools: ReturnType<typeof toolsOf>, events: string[]) => Promise<void>) =>
  Effect.gen(function* () {
    // Filled by the mocked event bridge in the order of publishing, so a test can compare the
    // whole sequence.
    const events: string[] = []
    const services = Layer.provide(Pty.layer, [
      Layer.mock(Config, {
        suitsFirstRuntime: () => Effect.succeed(true),
        // The first test relies on this shell: it creates a terminal without a command and expects
        // "/bin/sh".
        get: () => Effect.succeed({ shell: "/bin/sh" })
      }),
      Layer.mock(EventV2Bridge, { publish: ({ type }) => Effect.sync(() => events.push(type) as never) })
    ])
    const listener = yield* listenWith(Layer.succeedContext(yield* Layer.build(services)), { password })
    const tools = toolsOf(listener)
    // Finalizers run in reverse order, so the folders are closed before anything registered
    // earlier is released. Errors are tolerated because one test has already stopped the server by
    // then.
    yield* Effect.addFinalizer(() => Effect.promise(() => tools.client.global.dispose({ throwOnError: false })))
    yield* Effect.promise(() => test(tools, events))
  })

function toolsOf(listener: Listener) {
  const { url } = listener
  // Every call creates a new folder, so tests share neither files nor terminals. The client sends
  // this folder with its requests unless told otherwise.
  const directory = newFolder()
  const client = createSdkForServer({ server: { url, password }, directory, throwOnError: true })
  const run = async (script: string) => (await client.pty.create({ command: "bash", args: ["-c", script] })).data.id
  // The server refuses to issue a ticket without this header.
  const ticketFor = async (ptyID: string) =>
    (await client.pty.connectToken({ ptyID }, { headers: { "x-kestrune-ticket": "1" } })).data.ticket

  /** `frames` contains output as strings and positions as numbers. */
  const knock = async (ptyID: string, query: Record<string, string>, headers = {}, path = "/pty") => {
    // The query is spread after the default folder, so a test can replace the folder by passing
    // its own "directory".
    const socket = new WebSocket(`${url}${path}/${ptyID}/connect?${new URLSearchParams({ directory, ...query })}`, {
      headers
    })
    const frames: (string | number)[] = []
    let receipts = 0
    socket.on("message", (bytes: Buffer, isBinary) => {
      // A binary message that starts with byte 1 asks for a receipt and is merely counted. Another
      // binary message has one leading byte and then JSON: with {"cursor":4}, the number 4 is
      // added to the frames. Text messages are output.
      if (isBinary && bytes[0] === 1) receipts++
      else frames.push(isBinary ? JSON.parse(bytes.subarray(1).toString()).cursor : bytes.toString())
    })
    // Listens from the start, so a connection that closes right after opening isn't missed.
    const closed = new Promise<number>((resolve) => socket.on("close", resolve))
    // An opened socket counts as 101, and a refused one gives its HTTP status. The refused
    // response's body is drained, because an unread one would hold its connection.
    const status = await Promise.race([
      once(socket, "open").then(() => 101),
      once(socket, "unexpected-response").then(([, response]) => response.resume().statusCode)
    ])
    const text = () => frames.filter((frame) => typeof frame === "string").join("")
    return {
      socket,
      status,
      frames,
      closed,
      text,
      // A function, because the counter goes on changing; a plain property would stay at its value
      // from the time of the return.
      receipts: () => receipts,
      shows: (wanted: string) => until(() => text().includes(wanted))
    }
  }
  // Takes a new ticket for every connection, since a ticket admits once. The default cursor 0
  // requests the output from its beginning.
  const attach = async (ptyID: string, cursor = 0) =>
    knock(ptyID, { cursor: `${cursor}`, ticket: await ticketFor(ptyID) })
  return { listener, directory, client, run, ticketFor, knock, attach }
}

it.live("runs the user's shell in the open folder, and lists it after its exit", () =>
  withTerminals(async ({ client, directory, attach }, events) => {
    const { id: ptyID, command } = (await client.pty.create()).data
    assert.strictEqual(command, "/bin/sh")
    const screen = await attach(ptyID)
    // The size must be set before the command is sent, as "stty size" reports it: 31 rows and 101
    // columns become "31 101".
    await client.pty.update({ ptyID, title: "我的", size: { rows: 31, cols: 101 } })
    // The echoed command line contains the unexpanded text, so the expected line can only come
    // from the shell's evaluation. "\r" is the Enter key, and the exit code 7 is looked for in the
    // list below.
    screen.socket.send('git init -q; >论文; echo "<$(stty size)|$PWD|$(git status -s)>"; exit 7\r')
    assert.strictEqual(await screen.closed, 1000)
    assert.include(screen.text(), `<31 101|${directory}|?? 论文>`)
    assert.containSubset((await client.pty.list()).data, [{ title: "我的", status: "exited", exitCode: 7 }])

    // After the exit, a new connection still gets the same output and is then closed normally.
    const late = await attach(ptyID)
    assert.deepStrictEqual([await late.closed, late.text()], [1000, screen.text()])
    await client.pty.remove({ ptyID })
    assert.deepStrictEqual(events, ["pty.created", "pty.updated", "pty.exited", "pty.deleted"])

    const quiet = { throwOnError: false }
    // The terminal has been removed by now. connectToken lacks the header, so it gets 403 before
    // the terminal is looked up, and the update with 0 rows fails on its input with 400, not 404.
    const failures = [
      [client.pty.get({ ptyID }, quiet), 404, { _tag: "PtyNotFoundError", ptyID }],
      [client.pty.connect({ ptyID }, quiet), 404, {}],
      [client.pty.connectToken({ ptyID }, quiet), 403, { _tag: "PtyForbiddenError" }],
      [client.pty.update({ ptyID, size: { rows: 0, cols: 1 } }, quiet), 400, { name: "BadRequest" }],
      [client.pty.create({ command: "没有" }, quiet), 400, { data: { message: "No such program: 没有" } }],
      [client.pty.create({ cwd: "gone" }, quiet), 400, { data: { message: `No such folder: ${directory}/gone` } }]
    ] as const
    for (const [call, status, error] of failures) assert.containSubset(await call, { response: { status }, error })
  })
)

it.live("shows the same terminals under /api/", () =>
  withTerminals(async ({ client, directory, run, knock }) => {
    const { pty } = client.v2
    const location = { directory }
    // The "read" keeps the program alive, so that the list can report it as running.
    const ptyID = await run("echo 好; read")
    const { data } = await pty.list({ location })
    assert.containSubset(data, { location, data: [{ id: ptyID, status: "running" }] })
    const headers = { "x-kestrune-ticket": "1" }
    const { ticket } = (await pty.connectToken({ location, ptyID }, { headers })).data.data
    const query = { "location[directory]": directory, ticket }
    const screen = await knock(ptyID, query, {}, "/api/pty")
    await screen.shows("好")
    // The first connection has used up the ticket, so the same request is refused.
    assert.strictEqual((await knock(ptyID, query, {}, "/api/pty")).status, 403)
    await pty.remove({ location, ptyID })
    const gone = await pty.get({ location, ptyID }, { throwOnError: false })
    assert.containSubset(gone, { response: { status: 404 }, error: { _tag: "PtyNotFoundError" } })
  })
)

it.live("resumes after a cursor, and marks the end of old output", () =>
  withTerminals(async ({ run, attach }) => {
    // Echo is turned off so that the Enter sent below doesn't appear in the output. The feather
    // takes two UTF-16 units and the other two characters one each, so the old output ends at
    // position 4.
    const ptyID = await run("stty -echo; printf '🪶论文'; read; printf new")
    // Waits for the last character, so all four connections below find the old output complete.
    await (await attach(ptyID)).shows("文")
    const screens = await Promise.all([0, 2, 4, -1].map((cursor) => attach(ptyID, cursor)))
    // One Enter is enough, since all connections share the program.
    screens[0]!.socket.send("\r")
    await Promise.all(screens.map(({ closed }) => closed))
    // From 0 comes everything, from 2 the part after the feather, and from 4 no old output, just
    // the mark of its end. With -1, old output is skipped too, and a position comes before that
    // mark.
    assert.deepStrictEqual(
      screens.map(({ frames }) => frames),
      [
        ["🪶论文", 4, "new"],
        ["论文", 4, "new"],
        [4, "new"],
        [4, 4, "new"]
      ]
    )
  })
)

it.live(
  "pauses a program for a stalled client, and continues after a timeout",
  () =>
    withTerminals(async ({ run, attach }) => {
      const ptyID = await run("stty -echo; echo ready; read; seq 1 2000000")
      const reading = await attach(ptyID)
      const stalled = await attach(ptyID)
      await reading.shows("ready")
      // The client stops reading, so data piles up on the way to it while the other client
      // continues.
      stalled.socket.pause()
      reading.socket.send("\r")
      await reading.closed
      // The terminal turns each "\n" of the program into "\r\n".
      const all = `ready\r\n${Array.from({ length: 2_000_000 }, (_, index) => `${index + 1}\r\n`).join("")}`
      // Compares with === because a failed strictEqual would print a difference of many megabytes.
      assert.isTrue(reading.text() === all)

      // The client must read again to notice that the connection has been closed. A code other
      // than 1000 shows that the server gave up on it, rather than ending with the program.
      stalled.socket.resume()
      assert.notStrictEqual(await stalled.closed, 1000)
      const again = await attach(ptyID, stalled.text().length)
      await again.closed
      // The oldest output is no longer kept, so the replay starts later than requested and first
      // tells where. Cutting the full text at that position must give exactly the received text.
      const position = Number(again.frames[0])
      assert.isAbove(position, stalled.text().length)
      assert.isTrue(again.text() === all.slice(position))
    }),
  300_000
)

it.live("a ticket opens only its own terminal in its own folder", () =>
  withTerminals(async ({ client, run, ticketFor, knock }) => {
    const ptyID = await run("read")
    const other = await run("read")
    const ticket = await ticketFor(ptyID)
    // Two connections race for one ticket. Either may win, so the statuses are compared without
    // regard to order.
    const both = await Promise.all([knock(ptyID, { ticket }), knock(ptyID, { ticket })])
    assert.sameMembers([both[0].status, both[1].status], [101, 403])

    const trap = newFolder()
    const auth_token = Buffer.from(`kestrune:${password}`).toString("base64")
    // Without a ticket or credentials the answer is 401; a ticket that doesn't fit gives 403.
    // Valid credentials suffice just for an accepted origin.
    const cases = [
      ["nothing", 401, {}, {}],
      ["a used ticket", 403, { ticket }, {}],
      ["another terminal's", 403, { ticket: await ticketFor(other) }, {}],
      ["a made-up one for another folder", 403, { ticket: "x", directory: trap }, {}],
      ["a real one for another folder", 403, { ticket: await ticketFor(ptyID), directory: trap }, {}],
      ["credentials", 101, { auth_token }, { origin: "mq://renderer" }],
      ["credentials on a foreign page", 403, { auth_token }, { origin: "https://evil.test" }]
    ] as const
    for (const [name, status, query, headers] of cases) {
      assert.strictEqual((await knock(ptyID, query, headers)).status, status, name)
    }

    const closedFolders: unknown[] = []
    for await (const event of (await client.global.event()).stream) {
      // Closes the folders only once the event stream is connected, as the events of their closing
      // could be missed otherwise.
      if (event.payload.type === "server.connected") await client.global.dispose()
      if (event.payload.type === "server.instance.disposed") closedFolders.push(event.directory)
      if (event.payload.type === "global.disposed") break
    }
    // Just the test's own folder was open, so the refused requests for the other folder didn't
    // open it.
    assert.lengthOf(closedFolders, 1)
  })
)

it.live.each(["removal", "the folder's end"])("ends all that a terminal has started at %s", (end) =>
  withTerminals(async ({ client, run, attach }) => {
    // A job in its own process group. On Linux, which tells sessions, also an orphan, and a child that has left the session.
    const others =
      process.platform === "linux" ? '(sleep 60 & echo "<$!>"); set +m; setsid sleep 60 & echo "<$!>";' : ""
    // Ignored signals are inherited, so the sleeping processes don't end by HUP or TERM. "set -m"
    // puts a job in its own process group. "set +m" comes before setsid so that setsid needn't
    // fork and "$!" remains the id of the sleeping process. The dot after the shell's own id marks
    // the end of the list.
    const ptyID = await run(`set -m; trap "" HUP TERM; sleep 60 & echo "<$!>"; ${others} echo "<$$>."; wait`)
    const screen = await attach(ptyID)
    await screen.shows(".")
    const pids = Array.from(screen.text().matchAll(/<(\d+)>/g), ([, pid]) => Number(pid))
    assert.isTrue(pids.length > 1 && pids.every(isRunning))

    await (end === "removal" ? client.pty.remove({ ptyID }) : client.global.dispose())
    // Processes may disappear a little after the request has returned, hence the polling.
    await until(() => !pids.some(isRunning))
    assert.strictEqual(await screen.closed, 1000)
  })
)

it.live("removing a terminal ends the background processes of its program", () =>
  withTerminals(async ({ client, run, attach }) => {
    // The program ends at once and leaves its child behind, so the connection closes while the
    // child still runs. Removal must then find a process whose parent is gone.
    const ptyID = await run('trap "" HUP TERM; sleep 60 & printf $!')
    const screen = await attach(ptyID)
    await screen.closed
    const pid = Number(screen.text())
    assert.isTrue(isRunning(pid))
    await client.pty.remove({ ptyID })
    await until(() => !isRunning(pid))
  })
)

it.live("closes connections when the server stops, and doesn't wait for unresponsive clients", () =>
  withTerminals(async ({ listener, run, attach }) => {
    const ptyID = await run("read -t 10")
    const polite = await attach(ptyID)
    const deaf = await attach(ptyID)
    // A paused client doesn't read the closing message, so it can't answer it. The stop below must
    // finish all the same.
    deaf.socket.pause()
    await Effect.runPromise(listener.stop())
    assert.strictEqual(await polite.closed, 1001)
    // Drops the socket without a closing handshake, so that the test leaves no open connection.
    deaf.socket.terminate()
  })
)

it.live("pauses a program until the client has sent receipts, and doesn't send these to the program", () =>
  withTerminals(async ({ run, knock, ticketFor }) => {
    // The numbers up to 200000 with their line ends make about 1.49 million characters, far more
    // than the limit checked below. The second "read" shows later what the program really got as
    // input.
    const ptyID = await run('read; seq 200000; read line; echo "<$line>"')
    const screen = await knock(ptyID, { ticket: await ticketFor(ptyID), receipts: "1" })
    screen.socket.send("\r")
    await until(() => screen.receipts() >= 4)
    // Gives a program that isn't paused time to exceed the limit.
    await new Promise((resolve) => setTimeout(resolve, 300))
    assert.isBelow(screen.text().length, 300_000)

    // Answers the requests counted so far, one for one. The handler for later ones is added in the
    // same synchronous run, so no message can arrive in between and go unanswered.
    for (let open = screen.receipts(); open > 0; open--) screen.socket.send(Buffer.of(1))
    screen.socket.on("message", (bytes: Buffer, isBinary) => isBinary && screen.socket.send(bytes))
    await screen.shows("200000")
    screen.socket.send("完\r")
    // The brackets come from the program, not from the echo of the input. Exactly this character
    // between them shows that no receipt bytes reached the program.
    await screen.shows("<完>")
  })
)
