import { renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect, Fiber } from "effect"
import { expect, test } from "vitest"
import { watchFiles } from "#server/project/watcher/files.ts"
import { newFolder } from "#test/repository.ts"

test("a watched file is reported if it is written or replaced, and others aren't", async () => {
  const folder = newFolder("mkdir 附录; echo 1 | tee 论文.md > 附录/表.md")
  const files = ["论文.md", "附录/表.md", "附录/没有.md", "没有/论文.md"].map((name) => join(folder, name))
  const reported = new Set<string>()
  const watching = Effect.runFork(watchFiles(files, ({ file }) => reported.add(file)))
  writeFileSync(join(folder, "别的.md"), "2")
  writeFileSync(files[0]!, "2")
  renameSync(join(folder, "别的.md"), files[1]!)
  await expect.poll(() => [...reported].sort()).toEqual(files.slice(0, 2).sort())
  await Effect.runPromise(Fiber.interrupt(watching))
})
