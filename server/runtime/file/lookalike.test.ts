import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "vitest"
import { findLookalike } from "#server/runtime/file/lookalike.ts"

it("finds a name that only looks the same, also of a folder, but no other and none of two", async () => {
  const root = mkdtempSync(join(tmpdir(), "lookalike-"))
  const folder = join(root, "cafe\u0301")
  mkdirSync(folder)
  for (const name of ["截屏 3.15.20\u202fPM.png", "a\u00a0b.md", "a\u3000b.md"]) writeFileSync(join(folder, name), "")
  const find = (name: string) => findLookalike(join(root, name))
  assert.strictEqual(await find("caf\u00e9/截屏 3.15.20 PM.png"), join(folder, "截屏 3.15.20\u202fPM.png"))
  assert.strictEqual(await find("caf\u00e9/a b.md"), join(folder, "a b.md"))
  assert.strictEqual(await find("新/a b.md"), join(root, "新/a b.md"))
})
