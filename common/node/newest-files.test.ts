import { utimesSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { listNewestFiles } from "#common/node/newest-files.ts"
import { scratchFolder } from "#test/scratch.ts"

test("a folder with very many files doesn't displace the results beside it", async () => {
  const data = Array.from({ length: 10_001 }, (_, at) => [`data/${at}.png`, ""])
  const folder = scratchFolder({ ...Object.fromEntries(data), "results/图.png": "" })
  utimesSync(join(folder, "results/图.png"), 4e9, 4e9)
  const [newest] = await listNewestFiles(folder, { onUnreadable: expect.unreachable })
  expect(newest?.path).toBe("results/图.png")
})
