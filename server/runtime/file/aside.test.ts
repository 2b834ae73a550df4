import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import fs from "node:fs"
import { join, relative } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, describe, it } from "@effect/vitest"
import { makeAside, recoverAside } from "#server/runtime/file/aside.ts"
import { failAt } from "#test/failing-disk.ts"
import { scratchFolder } from "#test/scratch.ts"

const names = Array.from({ length: 100 }, (_, index) => `${index}.tex`)

/** Opens every file, writes to some of them at once, and to the others when its input ends. */
const saving = `
  const { openSync, readFileSync, writeSync } = require("node:fs")
  const files = ${JSON.stringify(names)}.map((name) => openSync(name, "a"))
  console.log("ready")
  const save = (file) => writeSync(file, "mine")
  files.slice(0, 50).forEach(save)
  readFileSync(0)
  files.slice(50).forEach(save)`

it.each([
  ["with hard links", () => {}],
  ["without hard links", () => failAt("linkSync", "EPERM")]
])("loses nothing of a program that saves while files are replaced and moved, %s", async (_, prepare) => {
  prepare()
  const folder = scratchFolder(
    Object.fromEntries(
      names.flatMap((name) => [
        [name, ""],
        [`next-${name}`, "next"]
      ])
    )
  )
  const program = spawn(process.execPath, ["--eval", saving], { cwd: folder, stdio: ["pipe", "pipe", "inherit"] })
  const end = once(program, "exit")
  await once(program.stdout, "data")
  const aside = makeAside(folder)
  const places = names.map((name, index) =>
    aside.put(join(folder, name), index % 2 === 0 ? join(folder, `next-${name}`) : undefined)
  )
  program.stdin.end()
  await end
  await aside.settle()
  const lost = names.filter((name, index) =>
    [join(folder, name), places[index]!].every(
      (path) => !fs.existsSync(path) || !/mine/.test(fs.readFileSync(path, "utf8"))
    )
  )
  assert.deepStrictEqual(lost, [])
})

it("leaves nothing in the project if a file can't be replaced", () => {
  const folder = scratchFolder({ "论文.tex": "old" })
  assert.throws(() => makeAside(folder).put(join(folder, "论文.tex"), join(folder, "missing")))
  assert.deepStrictEqual(fs.readdirSync(folder), ["论文.tex"])
})

it("gives files their place back after a crash, and keeps those whose place is taken", async () => {
  const folder = scratchFolder({ "章节/摘要.tex": "1", "同.tex": "2", "换.tex": "3", "写.tex": "4" })
  const aside = makeAside(folder)
  const places = ["章节/摘要.tex", "同.tex", "换.tex", "写.tex"].map((name) => aside.put(join(folder, name)))
  for (const [name, text] of [
    ["同", "2"],
    ["换", "new"],
    ["写", "new"]
  ] as const)
    fs.writeFileSync(join(folder, `${name}.tex`), text)
  // A program that had opened the file before.
  await sleep(20)
  fs.appendFileSync(places[3]!, "mine")
  const kept: unknown[] = []
  const hidden = fs.readdirSync(folder).find((name) => name.startsWith("."))!
  await recoverAside(join(folder, hidden), async (version, file, isEdited) => {
    kept.push([relative(folder, file), fs.readFileSync(version, "utf8"), isEdited])
    fs.rmSync(version)
  })
  assert.sameDeepMembers(kept, [
    ["换.tex", "3", false],
    ["写.tex", "4mine", true]
  ])
  assert.sameMembers(fs.readdirSync(folder), ["章节", "同.tex", "换.tex", "写.tex"])
  assert.strictEqual(fs.readFileSync(join(folder, "章节", "摘要.tex"), "utf8"), "1")
})

// Only root can create files of other users.
describe.skipIf(process.getuid?.() !== 0)("a colleague's file", () => {
  const group = 4321
  /** Replaces its text as another user of the group, on whose disk files can have so many bytes. */
  function replaceText(next: string, maxBytes = 1024 ** 2) {
    const folder = scratchFolder({ "论文.tex": "old", next })
    const file = join(folder, "论文.tex")
    fs.chmodSync(folder, 0o777)
    fs.chmodSync(file, 0o660)
    fs.chownSync(file, 4320, group)
    // Relative paths, because the folders above belong to root.
    const script = `
      import { makeAside } from "#server/runtime/file/aside.ts"
      process.chdir(${JSON.stringify(folder)})
      process.setgroups([${group}])
      process.setgid(4322)
      process.setuid(4322)
      console.log(makeAside(".").put("论文.tex", "next"))`
    const { status, stdout, stderr } = spawnSync(
      "sh",
      ["-c", `ulimit -f ${maxBytes / 512}; exec "$@"`, "sh", process.execPath, "--input-type=module", "--eval", script],
      { cwd: import.meta.dirname, encoding: "utf8" }
    )
    const { uid, gid, mode } = fs.statSync(file)
    assert.deepStrictEqual([uid, gid, mode & 0o777], [4320, group, 0o660], stderr)
    return { isReplaced: status === 0, text: fs.readFileSync(file, "utf8"), earlier: join(folder, stdout.trim()) }
  }

  it("stays theirs", () => {
    const { text, earlier } = replaceText("new")
    assert.strictEqual(text, "new")
    assert.strictEqual(fs.readFileSync(earlier, "utf8"), "old")
  })

  it("keeps its text if the disk has no room for the new one", () => {
    assert.deepInclude(replaceText("new".repeat(5000), 4096), { isReplaced: false, text: "old" })
  })
})
