import { spawn } from "node:child_process"
import { once } from "node:events"
import fs from "node:fs"
import { syncBuiltinESMExports } from "node:module"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { onTestFinished } from "vitest"
import { makeAside } from "#server/runtime/file/aside.ts"
import { scratchFolder } from "#test/scratch.ts"

function withoutHardLinks() {
  const { linkSync } = fs
  const replaceLink = (link: typeof linkSync) => {
    fs.linkSync = link
    syncBuiltinESMExports()
  }
  replaceLink(() => {
    throw new Error("EPERM")
  })
  onTestFinished(() => replaceLink(linkSync))
}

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
  ["without hard links", withoutHardLinks]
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
