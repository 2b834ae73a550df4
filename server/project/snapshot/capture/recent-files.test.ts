import { readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "vitest"
import { makeRecentFilesReader } from "#server/project/snapshot/capture/recent-files.ts"
import { newFolder, sh } from "#test/repository.ts"

it("never returns an outdated version of a file, even if there is no time to read all", async () => {
  const write = (byte: string) => `for n in $(seq 30); do head -c 2000000 /dev/zero | tr '\\0' ${byte} > $n.txt; done`
  const folder = newFolder(write("a"))
  const { readRecentFiles } = makeRecentFilesReader({ worktree: folder, directory: folder, isLeftOut: () => false })
  const before = await readRecentFiles(new Map(), 10_000)
  assert.lengthOf([...before.files], 30)
  sh(folder, write("b"))
  const { files } = await readRecentFiles(before.files, 0)
  for (const [name, { content }] of files) assert.isTrue(content.equals(readFileSync(join(folder, name))), name)
})
