/*
 * Runs the server as a separate process and checks how it starts, ends and copes with changes on
 * disk. The first tests spawn the sources directly and read the exit code or the output, since
 * these servers refuse to start or are killed at once. The later ones use `startServer`, whose
 * scope lasts as long as the test's effect, and talk to the server over its API.
 */
import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { cpSync, existsSync, renameSync, symlinkSync } from "node:fs"
import { type AddressInfo, createServer } from "node:net"
import { dirname, join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { buildChanged } from "#scripts/build/build.ts"
import { withoutExit } from "#test/no-exit.ts"
import { scratchFolder } from "#test/scratch.ts"
import { environmentIn, release, sources, startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { until } from "#test/with-session.ts"

it("the server demands a password for a host name that only looks like a loopback address", () => {
  // The empty value replaces a password from the developer's environment, which would change the
  // outcome.
  const env = { ...process.env, KESTRUNE_SERVER_PASSWORD: "" }
  const { status, stderr } = spawnSync(process.execPath, [sources, "--hostname", "127.invalid"], { env })
  assert.strictEqual(status, 1)
  assert.include(String(stderr), "Set KESTRUNE_SERVER_PASSWORD")
})

it("a server whose port is taken says how to get a free one", async () => {
  const other = createServer().listen(0, "127.0.0.1")
  await once(other, "listening")
  const { port } = other.address() as AddressInfo
  // `spawnSync` blocks this process, but its listening socket keeps the port taken until `close`.
  const { status, stderr } = spawnSync(process.execPath, [sources, "--port", String(port)], { encoding: "utf8" })
  other.close()
  assert.strictEqual(status, 1)
  // The unescaped dots around `--port 0` match whatever quotes the message has there.
  assert.match(stderr, new RegExp(`127\\.0\\.0\\.1:${port}: another program uses that port\\. .--port 0. picks`))
})

it("a server without a password warns at its start that all users of the computer can use it", async () => {
  const env = { ...environmentIn(scratchFolder()), KESTRUNE_SERVER_PASSWORD: "" }
  const child = spawn(process.execPath, [sources, "--port", "0"], { env, stdio: ["ignore", "pipe", "ignore"] })
  let said = ""
  // The output comes in pieces of any size, so it is gathered until the warning is complete. The
  // server wouldn't end by itself, hence the `break`.
  for await (const text of child.stdout) if ((said += text).includes("every user of this computer")) break
  child.kill()
  await once(child, "exit")
  assert.match(said, /^kestrune server listening on http.*\n.*KESTRUNE_SERVER_PASSWORD/)
})

it.live.each(["SIGTERM", "SIGHUP"] as const)("the server shuts down cleanly at %s, even during an answer", (signal) =>
  Effect.gen(function* () {
    const model = yield* startModel
    // It goes on asking while the server ends.
    const plugin = `export default async ({ client }) => {
      setInterval(async () => (await client.session.list()).data.length, 1).unref()
    }`
    const files = { ".kestrune/plugin/asking.js": plugin }
    const server = yield* startServer({ model: model.url, environment: withoutExit, files })
    // One piece of text and then silence, so the turn can't finish before the signal.
    model.say(["一半", { end: "silence" }])
    yield* Effect.promise(async () => {
      const session = await server.session()
      const events = server.events()
      // The first event shows that the stream is open. Prompting earlier could let the delta pass
      // unseen.
      await events.next()
      // The request is expected to fail. `catch(String)` handles that while the test waits for the
      // exit, and keeps the message for the check.
      const turn = server.prompt(session, "写").catch(String)
      while ((await events.next()).value.type !== "message.part.delta") continue
      server.process().kill(signal)
      // Code 0 and no signal: the process ended by itself and wasn't killed by the signal.
      assert.deepStrictEqual(await once(server.process(), "exit"), [0, null])
      assert.include(await turn, ": 503")

      await server.crash()
      const answer = (await server.messages(session)).at(-1)!
      assert.nestedPropertyVal(answer, "info.error.name", "MessageAbortedError")
      assert.containSubset(answer.parts, [{ text: "一半" }])
    })
  })
)

it.live("opening a folder removes the temporary files of a server that was killed while it was writing", () =>
  Effect.gen(function* () {
    // The name has the form of a UUID whose first eight digits are the process id in hexadecimal:
    // 4660 becomes `00001234-…`.
    const writtenBy = (pid = 0) => `章/.kestrune-${pid.toString(16).padStart(8, "0")}${crypto.randomUUID().slice(8)}`
    const running = writtenBy(process.pid)
    // `spawnSync` returns after the process has ended, so this id belongs to no running process,
    // unlike `process.pid`.
    const killed = writtenBy(spawnSync("true").pid)
    const server = yield* startServer({ model: "http://127.0.0.1:1/v1", files: { [running]: "1", [killed]: "1" } })
    yield* Effect.promise(async () => {
      await server.session()
      // Once this file is gone, the cleanup has been at work, so the other file wasn't merely left
      // for later.
      await until(() => !existsSync(join(server.project, killed)))
    })
    assert.isTrue(existsSync(join(server.project, running)))
  })
)

it.live("a running server still answers after an update has replaced its files", () =>
  Effect.gen(function* () {
    yield* Effect.promise(() => buildChanged(["server"]))
    const folder = scratchFolder()
    const root = dirname(dirname(release))
    for (const name of ["bundle", "main.js", "server.js", "package.json"]) {
      cpSync(join(root, "dist", name), join(folder, "dist", name), { recursive: true })
    }
    // The copy in a scratch folder can be damaged without harm to the real build. Its imports of
    // packages still resolve through the link.
    symlinkSync(join(root, "node_modules"), join(folder, "node_modules"))
    const server = yield* startServer({ model: "http://127.0.0.1:1/v1", program: join(folder, "dist/main.js") })
    yield* Effect.promise(async () => {
      await sleep(8000)
      // From now on, loading a file from the old path fails, so an answer that still had to load
      // one would fail too.
      renameSync(join(folder, "dist/bundle"), join(folder, "dist/replaced"))
      assert.deepStrictEqual(await server.request("GET", "/permission"), [])
    })
  })
)
