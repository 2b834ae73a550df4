import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { environmentIn, sources, startServer } from "./server.ts"
import { startModel } from "./stand-in/model.ts"

/** What "npm start" hands to the server. */
const { scripts } = JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8"))
const byHand: ReadonlyArray<string> = scripts.start.split("serve --")[1].split(" ").filter(Boolean)

it.for([
  ["no settings", "{}", /No model is connected yet.*kestrune\.jsonc.*curl/s],
  ["a model", '{"provider": {"mine": {}}}', /^\nA first conversation/],
  ["a mistake in the settings", '{"model": "a" "b"}', /cannot be read.*line 1/s]
] as const)("tells whoever starts it with %s what to do next", async ([, settings, advice], { onTestFinished }) => {
  const root = mkdtempSync(join(tmpdir(), "quorvel-start-"))
  mkdirSync(join(root, "config/kestrune"), { recursive: true })
  writeFileSync(join(root, "config/kestrune/kestrune.jsonc"), settings)
  const child = spawn(process.execPath, [sources, ...byHand, "--port", "0"], { env: environmentIn(root) })
  onTestFinished(() => {
    child.kill("SIGKILL")
    rmSync(root, { recursive: true, force: true, maxRetries: 5 })
  })
  const [said, exit] = [text(child.stdout), once(child, "exit")]
  assert.match(String(await once(child.stderr, "data")), advice)
  child.kill("SIGINT")
  assert.match(await said, /^kestrune server listening on http:\/\/127\.0\.0\.1:\d+\n$/)
  assert.deepStrictEqual(await exit, [0, null])
})

it("wants a password for a name that only begins like an address of this computer", () => {
  const env = { ...process.env, KESTRUNE_SERVER_PASSWORD: "" }
  const { status, stderr } = spawnSync(process.execPath, [sources, "--hostname", "127.invalid"], { env })
  assert.strictEqual(status, 1)
  assert.include(String(stderr), "Set KESTRUNE_SERVER_PASSWORD")
})

it.live.each(["SIGTERM", "SIGHUP"] as const)("ends in good order at %s, in the middle of an answer", (signal) =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    model.say(["一半", { end: "silence" }])
    yield* Effect.promise(async () => {
      const session = await server.session()
      const events = server.events()
      await events.next()
      const turn = server.prompt(session, "写").catch(String)
      while ((await events.next()).value.type !== "message.part.delta") continue
      server.process().kill(signal)
      assert.deepStrictEqual(await once(server.process(), "exit"), [0, null])
      assert.include(await turn, ": 503")

      await server.crash()
      const answer = (await server.messages(session)).at(-1)!
      assert.nestedPropertyVal(answer, "info.error.name", "MessageAbortedError")
      assert.containSubset(answer.parts, [{ text: "一半" }])
    })
  })
)
