/*
 * Runs bash scripts in real pseudo-terminals and checks that input and output arrive complete. The
 * scripts print a marker when they are ready, and the tests wait for it before they write.
 */
import { tmpdir } from "node:os"
import { assert, it } from "@effect/vitest"
import { vi } from "vitest"
import { loadSpawn } from "#server/project/pty/spawn.ts"

async function run(script: string, platform?: NodeJS.Platform) {
  const spawn = await loadSpawn(platform)
  const exit = Promise.withResolvers<number>()
  let text = ""
  const child = spawn("bash", ["-c", script], {
    cwd: tmpdir(),
    env: process.env,
    onData: (more) => (text += more),
    onExit: exit.resolve
  })
  // Output arrives in arbitrary pieces, so this polls the collected text rather than single
  // events.
  const shows = (wanted: string) => vi.waitUntil(() => text.includes(wanted), 60_000)
  return { child, shows, exited: exit.promise, text: () => text }
}

it("delivers all output that a program has written while the reader was paused", async () => {
  const { child, exited, text } = await run("printf '论文%.0s' {1..1500}")
  // Reading is never resumed, so the 9,000 bytes have to be delivered when the terminal closes.
  child.pause()
  assert.strictEqual(await exited, 0)
  assert.strictEqual(text(), "论文".repeat(1500))
})

it("joins a character that is split between two reads, and erases a whole character on backspace", async () => {
  const { child, shows, exited, text } = await run(
    String.raw`stty -echo; printf '<\xe8\xae'; read line; printf '\xba>%s' "$line"; kill -TERM $$`
  )
  await shows("<")
  // The terminal erases the whole three-byte 章, so `read` gets only 文.
  child.write(Buffer.from("文章\x7f\r"))
  // SIGTERM has the number 15, and 128 + 15 = 143.
  assert.strictEqual(await exited, 143)
  assert.strictEqual(text(), "<论>文")
})

it("accepts a long paste without blocking, even if the program doesn't read", async () => {
  const { child, shows, exited } = await run(
    "stty raw -echo; trap 'go=1' USR1; echo ready; until [ $go ]; do sleep 0.02; done; head -c 300000 | wc -c"
  )
  await shows("ready")
  child.write(Buffer.alloc(200_000, "x"))
  child.write(Buffer.alloc(100_000, "y"))
  // Sent only after both writes have returned, so the program reads nothing until then.
  process.kill(child.pid, "SIGUSR1")
  await shows("300000")
  await exited
  // Input and resizing after the exit must be ignored without an error.
  child.write(Buffer.from("too late"))
  child.resize(90, 30)
})

it("sends input and reads output through the library, as on Windows", async () => {
  const { child, shows, exited, text } = await run('stty -echo; echo 好; read line; echo "<$line>"', "win32")
  await shows("好")
  child.write(Buffer.from("文章\r"))
  await exited
  assert.include(text(), "<文章>")
  child.write(Buffer.from("too late"))
  child.resize(90, 30)
})
