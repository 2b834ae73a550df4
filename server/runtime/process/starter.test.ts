import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { readFileSync } from "node:fs"
import { buffer, text } from "node:stream/consumers"
import { assert, describe, expect, it } from "vitest"
import { type Program, startThroughShell } from "#server/runtime/process/starter.ts"
import { descendants, isAlive } from "#server/runtime/process/tree.ts"
import { folderWith } from "#test/tool.ts"

const cwd = `${folderWith({ "it's $论文/a": "" })}/it's $论文`
const node = (code: string, args: readonly string[] = [], env: Program["env"] = {}): Program => ({
  command: process.execPath,
  args: ["-e", code, "--", ...args],
  cwd,
  env
})

describe.runIf(process.platform === "linux")("a starter", () => {
  it("passes folder, arguments and environment exactly like Node", async () => {
    const texts = ["", "论 文", "'", "\\", "a\nb\r\n", "$(touch x) `id` $HOME ~ * !!", "-n", "é".repeat(20_000)]
    const env = {
      ...Object.fromEntries(texts.map((text, index) => [`V${index}`, text])),
      LC_ALL: "zh_CN.GBK",
      line: "x"
    }
    const code =
      "delete process.env.SHLVL; console.log(process.cwd(), JSON.stringify([process.argv, Object.entries(process.env).sort()]))"
    const expected = spawnSync(process.execPath, ["-e", code, "--", ...texts], { cwd, env })
    const { stdout, stderr, exited } = (await startThroughShell(node(code, texts, env)))!
    assert.deepStrictEqual(await Promise.all([text(stdout), text(stderr), exited]), [`${expected.stdout}`, "", 0])
  })

  it.each<[string, Program]>([
    ["a marker byte", node("", ["a\x01b"])],
    ["a variable of bash", node("", [], { UID: "7" })],
    ["a variable name that bash doesn't allow", node("", [], { "a;touch x": "7" })],
    ["arguments that are too long", node("", ["a".repeat(300_000)])],
    ["a missing command", { ...node(""), command: "no-such-program" }],
    ["a missing folder", { ...node(""), cwd: `${cwd}/none` }]
  ])("doesn't start a program with %s", async (_, program) => assert.isUndefined(await startThroughShell(program)))

  it("keeps the outputs and exit codes of many programs separate", async () => {
    const runs = Array.from({ length: 40 }, async (_, index) => {
      const program = {
        ...node(""),
        command: "/bin/sh",
        args: ["-c", `cat; exit ${index}`],
        input: Buffer.alloc(index * 10_000)
      }
      await new Promise((later) => setTimeout(later, index * 5))
      const { stdout, stderr, exited } = (await startThroughShell(program))!
      const [output, , code] = await Promise.all([buffer(stdout), buffer(stderr), exited])
      assert.deepStrictEqual([output.length, code], [index * 10_000, index])
    })
    await Promise.all(runs)
  })

  it("starts a program in its own process group, and doesn't mistake a pause for its end", async () => {
    const args = ["-c", "(sleep 0.2; kill -CONT -$$) & kill -STOP $$; exit 7"]
    assert.strictEqual(
      await (await startThroughShell({ command: "sh", args, cwd, env: { PATH: "/usr/bin:/bin" } }))!.exited,
      7
    )
  })

  it("fails if its shell is killed, and starts the next program with another", async () => {
    await expect(
      startThroughShell(node("process.kill(process.ppid, 'SIGKILL')")).then((child) => child!.exited)
    ).rejects.toThrow("killed")
    assert.strictEqual(await (await startThroughShell(node("process.exit(3)")))!.exited, 3)
  })

  /** Starts a process that prepares two shells, runs two programs with them and then waits until it is killed. */
  const another = async (environment: NodeJS.ProcessEnv) => {
    const code = `
      import { prepareStarters, startThroughShell } from ${JSON.stringify(new URL("starter.ts", import.meta.url))}
      prepareStarters()
      const program = { command: "/bin/sh", args: ["-c", "exit 0"], cwd: "/", env: {} }
      const started = await Promise.all([startThroughShell(program), startThroughShell(program)])
      console.log(JSON.stringify(await Promise.all(started.map((one) => one?.exited ?? "not started"))))
      setInterval(() => {}, 1000)`
    const child = spawn(process.execPath, ["--input-type=module", "-e", code], {
      env: { ...process.env, ...environment }
    })
    const [line] = await once(child.stdout, "data")
    return { child, exits: JSON.parse(`${line}`) }
  }

  it("ends all shells if the server is killed", async () => {
    const { child, exits } = await another({})
    const shells = await descendants(child.pid!)
    assert.deepStrictEqual([exits, shells.length], [[0, 0], 3])
    child.kill("SIGKILL")
    await expect.poll(() => shells.filter(isAlive), { timeout: 10_000 }).toEqual([])
  })

  it("starts no program without bash", async () => {
    const { child, exits } = await another({ PATH: "/none" })
    child.kill("SIGKILL")
    assert.deepStrictEqual(exits, ["not started", "not started"])
  })

  it("recovers if the first shell is killed", async () => {
    const run = async (count: number) => {
      const programs = await Promise.all(
        Array.from({ length: count }, () => startThroughShell(node("console.log(process.ppid)")))
      )
      return Promise.all(programs.map(async (program) => program && Number(await text(program.stdout))))
    }
    const [shell] = await run(1)
    const [, parent] = readFileSync(`/proc/${shell}/stat`, "latin1").split(") ")[1]!.split(" ")
    process.kill(Number(parent), "SIGKILL")
    await run(8)
    assert.isTrue((await run(8)).every((shell) => shell !== undefined && shell !== process.pid))
  })
})
