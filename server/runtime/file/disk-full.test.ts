import { assert, it } from "vitest"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"
import { failAt } from "#test/failing-disk.ts"

it("an exhausted quota, which SQLite reports like a broken disk, counts as a full disk", () => {
  const failure = Object.assign(new Error("disk I/O error"), { errcode: 778 })
  assert.isUndefined(diskFullMessage(failure))
  failAt("writeFileSync", "ENOSPC")
  assert.include(diskFullMessage(new Error("not stored", { cause: failure })), "is full")
})
