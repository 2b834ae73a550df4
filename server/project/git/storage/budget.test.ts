import fs from "node:fs/promises"
import { syncBuiltinESMExports } from "node:module"
import { join } from "node:path"
import { afterEach, expect, it, vi } from "vitest"
import { hasRoom } from "#server/project/git/storage/budget.ts"
import { Path } from "#server/runtime/global.ts"

const megabyte = 1024 ** 2
let nowMs = performance.now()
const versions = join(Path.data, "undone", "budget")

afterEach(async () => {
  vi.restoreAllMocks()
  syncBuiltinESMExports()
  await fs.rm(versions, { recursive: true })
})

it.each([
  ["a quarter of the free space is for undo", { free: 800, stored: 0 }, { fitting: 199, tooLarge: 201 }],
  ["what is stored already counts", { free: 700, stored: 100 }, { fitting: 99, tooLarge: 101 }],
  [
    "texts are stored even if large files have used up the share",
    { free: 400, stored: 400 },
    { fitting: 1, tooLarge: 3 }
  ],
  ["a full disk gets no fuller", { free: 50, stored: 400 }, { fitting: 0, tooLarge: 0.01 }]
])("%s", async (_, { free, stored }, { fitting, tooLarge }) => {
  await fs.mkdir(versions, { recursive: true })
  await fs.writeFile(join(versions, "数据.csv"), "")
  await fs.truncate(join(versions, "数据.csv"), stored * megabyte)
  const disk = { blocks: 1000, bsize: megabyte, bavail: free } as Awaited<ReturnType<typeof fs.statfs>>
  vi.spyOn(fs, "statfs").mockResolvedValue(disk)
  syncBuiltinESMExports()
  // What undo has stored is counted again after a while.
  vi.spyOn(performance, "now").mockReturnValue((nowMs += 1e7))
  expect([await hasRoom(fitting * megabyte), await hasRoom(tooLarge * megabyte)]).toEqual([true, false])
})
