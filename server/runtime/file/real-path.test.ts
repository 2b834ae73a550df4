import { mkdirSync, mkdtempSync, realpathSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { createLink, skipWithout } from "#test/skip.ts"

const top = realpathSync(mkdtempSync(join(tmpdir(), "链接 ")))
mkdirSync(join(top, "论文"))
mkdirSync(join(top, "数据", "原始"), { recursive: true })
const links = {
  data: "../数据/原始",
  existing: "data/../原始",
  missing: "data/../新.txt",
  absolute: `${top}/论文/data/../新.txt`,
  gone: "../旧/a",
  loop: "loop/../loop"
}
for (const [name, target] of Object.entries(links)) createLink(target, join(top, "论文", name))

it.each([
  ["data/../新.txt", "数据/新.txt"],
  ["existing", "数据/原始"],
  ["missing", "数据/新.txt"],
  ["absolute", "数据/新.txt"],
  ["gone/../b", "旧/b"],
  ["loop", "论文/loop"]
])("follows the links in %s as programs do, also as the last of many files", async (path, expected) => {
  skipWithout("a Unix shell")
  const files = [...Array.from({ length: 41 }, () => top), `${top}/论文/${path}`]
  const places = await Promise.all(files.map(resolveLinks))
  assert.strictEqual(places.at(-1), join(top, expected))
})
