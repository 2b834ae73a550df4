import fs from "node:fs/promises"
import { join } from "node:path"
import { afterEach, expect, it, vi } from "vitest"
import { hasRoom } from "#server/project/git/storage/budget.ts"
import { Path } from "#server/runtime/global.ts"
import { showFreeBytes } from "#test/free-space.ts"

const megabyte = 1024 ** 2
const gigabyte = 1024 ** 3
const versions = join(Path.data, "undone", "budget")
let nowMs = performance.now()

afterEach(async () => {
  vi.restoreAllMocks()
  showFreeBytes()
  await fs.rm(versions, { recursive: true })
})

it.each([
  ["a quarter of the free space is for undo", 800 * gigabyte, 0, [199 * gigabyte, 201 * gigabyte]],
  ["what is stored already counts", 700 * gigabyte, 100 * gigabyte, [99 * gigabyte, 101 * gigabyte]],
  ["texts fit even if large files have used up the share", gigabyte, gigabyte, [megabyte, 3 * megabyte]],
  ["a full disk gets no fuller", 50 * megabyte, gigabyte, [0, 1000]]
] as const)("%s", async (_, free, stored, [fitting, tooLarge]) => {
  await fs.mkdir(versions, { recursive: true })
  await fs.writeFile(join(versions, "数据.csv"), "")
  await fs.truncate(join(versions, "数据.csv"), stored)
  showFreeBytes(free)
  // What undo has stored is counted again after a while.
  vi.spyOn(performance, "now").mockReturnValue((nowMs += 1e7))
  expect([await hasRoom(fitting), await hasRoom(tooLarge)]).toEqual([true, false])
})
