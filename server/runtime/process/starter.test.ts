import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { readFileSync } from "node:fs"
import { buffer, text } from "node:stream/consumers"
import { assert, describe, expect, it } from "vitest"
import { type Program, start } from "#server/runtime/process/starter.ts"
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
  it("hands on folder, arguments and environment exactly as Node does", async () => {
    const texts = ["", "论 文", "'", "\\", "a\nb\r\n", "$(touch x) `id` $HOME ~ * !!", "-n", "é".repeat(20_000)]
    const env = {
      ...Object.fromEntries(texts.map((text, index) => [`V${index}`, text])),
      LC_ALL: "zh_CN.GBK",
      line: "x"
    }
    const code =
      "delete process.env.SHLVL; console.log(process.cwd(), JSON.stringify([process.argv, Object.entries(process.env).sort()]))"
    const expected = spawnSync(process.execPath, ["-e", code, "--", ...texts], { cwd, env })
    const { stdout, stderr, exited } = (await start(node(code, texts, env)))!
    assert.deepStrictEqual(await Promise.all([text(stdout), text(stderr), exited]), [`${expected.stdout}`, "", 0])
  })

  it.each<[string, Program]>([
    ["a marker byte", node("", ["a\x01b"])],
    ["a variable of bash", node("", [], { UID: "7" })],
    ["a name that is none to bash", node("", [], { "a;touch x": "7" })],
    ["more than the system takes", node("", ["a".repeat(300_000)])],
    ["a missing program", { ...node(""), command: "no-such-program" }],
    ["a missing folder", { ...node(""), cwd: `${cwd}/none` }]
  ])("leaves %s to the usual way", async (_, program) => assert.isUndefined(await start(program)))

  it("keeps the outputs and exit codes of many programs apart", async () => {
    const runs = Array.from({ length: 40 }, async (_, index) => {
      const program = {
        ...node(""),
        command: "/bin/sh",
        args: ["-c", `cat; exit ${index}`],
        input: Buffer.alloc(index * 10_000)
      }
      await new Promise((later) => setTimeout(later, index * 5))
      const { stdout, stderr, exited } = (await start(program))!
      const [output, , code] = await Promise.all([buffer(stdout), buffer(stderr), exited])
      assert.deepStrictEqual([output.length, code], [index * 10_000, index])
    })
    await Promise.all(runs)
  })

  it("gives a program a group of its own, and doesn't take its pause for its end", async () => {
    const args = ["-c", "(sleep 0.2; kill -CONT -$$) & kill -STOP $$; exit 7"]
    assert.strictEqual(await (await start({ command: "sh", args, cwd, env: { PATH: "/usr/bin:/bin" } }))!.exited, 7)
  })

  it("tells when it has been killed, and the next program gets another", async () => {
    await expect(start(node("process.kill(process.ppid, 'SIGKILL')")).then((child) => child!.exited)).rejects.toThrow(
      "killed"
    )
    assert.strictEqual(await (await start(node("process.exit(3)")))!.exited, 3)
  })

  /** Starts two programs from a process of its own that has prepared their shells, and goes on until it is killed. */
  const another = async (environment: NodeJS.ProcessEnv) => {
    const code = `
      import { prepareStarters, start } from ${JSON.stringify(new URL("starter.ts", import.meta.url))}
      prepareStarters()
      const program = { command: "/bin/sh", args: ["-c", "exit 0"], cwd: "/", env: {} }
      const started = await Promise.all([start(program), start(program)])
      console.log(JSON.stringify(await Promise.all(started.map((one) => one?.exited ?? "the usual way"))))
      setInterval(() => {}, 1000)`
    const child = spawn(process.execPath, ["--input-type=module", "-e", code], {
      env: { ...process.env, ...environment }
    })
    const [line] = await once(child.stdout, "data")
    return { child, exits: JSON.parse(`${line}`) }
  }

  it("leaves no shell behind when the server is killed", async () => {
    const { child, exits } = await another({})
    const shells = await descendants(child.pid!)
    assert.deepStrictEqual([exits, shells.length], [[0, 0], 3])
    child.kill("SIGKILL")
    await expect.poll(() => shells.filter(isAlive), { timeout: 10_000 }).toEqual([])
  })

  it("leaves all to the usual way where there is no bash", async () => {
    const { child, exits } = await another({ PATH: "/none" })
    child.kill("SIGKILL")
    assert.deepStrictEqual(exits, ["the usual way", "the usual way"])
  })

  it("lasts when the shell that starts the others is killed", async () => {
    const run = async (count: number) => {
      const programs = await Promise.all(Array.from({ length: count }, () => start(node("console.log(process.ppid)"))))
      return Promise.all(programs.map(async (program) => program && Number(await text(program.stdout))))
    }
    const [shell] = await run(1)
    const [, parent] = readFileSync(`/proc/${shell}/stat`, "latin1").split(") ")[1]!.split(" ")
    process.kill(Number(parent), "SIGKILL")
    await run(8)
    assert.isTrue((await run(8)).every((shell) => shell !== undefined && shell !== process.pid))
  })
})
