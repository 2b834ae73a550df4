import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { removeOldFiles } from "#scripts/build/old-files.ts"
import { scratchFolder } from "#test/scratch.ts"

it("a build keeps the files that an app of the build before it may still load, and removes older ones", () => {
  const folder = scratchFolder()
  mkdirSync(join(folder, "assets"))
  let seconds = 0
  /** Dates the files, because two builds within the same millisecond would count as one. */
  const build = (...names: string[]) => {
    seconds++
    for (const name of names) {
      writeFileSync(join(folder, name), "")
      utimesSync(join(folder, name), seconds, seconds)
    }
    removeOldFiles(folder, seconds * 1000)
    return readdirSync(folder, { recursive: true }).map(String).sort()
  }
  build("main.js", "assets/first.js")
  assert.deepStrictEqual(build("main.js", "second.js"), ["assets", "assets/first.js", "main.js", "second.js"])
  assert.deepStrictEqual(build("main.js", "third.js"), ["assets", "main.js", "second.js", "third.js"])
})
