import { mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { removeOldFiles } from "#scripts/build/old-files.ts"
import { scratchFolder } from "#test/scratch.ts"

it("a build keeps the files that an app of the build before it may still load, and removes older ones", () => {
  const folder = scratchFolder()
  mkdirSync(join(folder, "assets"))
  const build = (...names: string[]) => {
    const started = Date.now()
    // File systems round times down.
    while (Date.now() < started + 20) continue
    for (const name of names) writeFileSync(join(folder, name), "")
    removeOldFiles(folder, started)
    return readdirSync(folder, { recursive: true }).map(String).sort()
  }
  build("main.js", "assets/first.js")
  assert.deepStrictEqual(build("main.js", "second.js"), ["assets", "assets/first.js", "main.js", "second.js"])
  assert.deepStrictEqual(build("main.js", "third.js"), ["assets", "main.js", "second.js", "third.js"])
})
