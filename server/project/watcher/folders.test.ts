import { renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect, Fiber } from "effect"
import { expect, test } from "vitest"
import { watchFolders } from "#server/project/watcher/folders.ts"
import { newFolder } from "#test/repository.ts"

test("a file is reported if it is written, created or replaced in one of the folders, and not elsewhere", async () => {
  const folder = newFolder("mkdir 附录 资料; echo 1 | tee 论文.md 资料/旧.md > 附录/表.md")
  const reported = new Set<string>()
  const folders = [folder, join(folder, "附录"), join(folder, "没有")]
  const watching = Effect.runFork(watchFolders(folder, folders, ({ file }) => reported.add(file)))
  const save = () => {
    for (const name of ["资料/旧.md", "论文.md", "附录/新.tmp"]) writeFileSync(join(folder, name), "2")
    renameSync(join(folder, "附录/新.tmp"), join(folder, "附录/表.md"))
    return [...reported].sort()
  }
  const expected = ["论文.md", "附录/新.tmp", "附录/表.md"].map((name) => join(folder, name))
  // The watch takes a moment to begin.
  await expect.poll(save).toEqual(expected.sort())
  await Effect.runPromise(Fiber.interrupt(watching))
})
