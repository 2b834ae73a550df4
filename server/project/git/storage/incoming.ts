// Objects lie apart while git writes them, so that an attempt that fails leaves nothing on a disk that may be full.

import { existsSync, rmSync } from "node:fs"
import { mkdir, readdir, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { move } from "#common/node/file-in-use.ts"

const folderIn = (gitDirectory: string, name = "incoming") => join(gitDirectory, name)

/**
 * Passes on the environment with which git writes objects apart, and takes them over once all are written. Without the lock
 * of the repository, the folder needs another name.
 */
export function writeApart<A>(
  gitDirectory: string,
  write: (environment: NodeJS.ProcessEnv) => Effect.Effect<A, Error>,
  name?: string
) {
  const folder = folderIn(gitDirectory, name)
  const prepare = Effect.tryPromise(async () => {
    await rm(folder, { recursive: true, force: true })
    await mkdir(join(folder, "info"), { recursive: true })
    await writeFile(join(folder, "info", "alternates"), "../objects\n")
  })
  const finish = Effect.tryPromise(() => takeOver(folder, join(gitDirectory, "objects")))
  return Effect.andThen(prepare, write({ GIT_OBJECT_DIRECTORY: folder })).pipe(
    Effect.tap(() => Effect.uninterruptible(finish)),
    Effect.ensuring(Effect.promise(() => rm(folder, { recursive: true, force: true }).catch(() => {})))
  )
}

/** Deletes what a killed server has left. The caller must hold the lock of the repository. */
export const removeIncoming = (gitDirectory: string) => rmSync(folderIn(gitDirectory), { recursive: true, force: true })

async function takeOver(folder: string, objects: string) {
  for (const name of (await readdir(folder)).filter((one) => one !== "info")) {
    const target = join(objects, name)
    if (!existsSync(target)) {
      await move(join(folder, name), target)
      continue
    }
    // Without the index, which comes last, git doesn't use a pack.
    for (const file of (await readdir(join(folder, name))).toSorted().toReversed()) {
      if (!existsSync(join(target, file))) await move(join(folder, name, file), join(target, file))
    }
  }
}
