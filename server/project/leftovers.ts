// Restores the user's files that a killed server has put aside, and deletes its temporary ones, which may contain keys.

import { readdir, rm, stat } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { makeVersionKeeper } from "#server/project/snapshot/revert/keep-version.ts"
import { isAside, recoverAside, recoverFile } from "#server/runtime/file/aside.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"
import { contains } from "#server/runtime/file/path.ts"
import { isAbandoned, isTemporary } from "#server/runtime/file/temporary-name.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/**
 * Looks into the open folder at once, and into its subfolders in the background, with a delay after opening. The home
 * directory or a whole disk would take too long.
 */
export const removeLeftovers = Effect.gen(function* () {
  const { directory, worktree, scope } = yield* currentInstance
  const ripgrep = yield* Ripgrep
  if (contains(directory, Path.home)) return
  const keeper = makeVersionKeeper(directory)
  const clear = (path: string) =>
    Effect.tryPromise(async () => {
      // Undefined if an edit has just ended and removed its own file.
      const found = await stat(toPath(path)).catch(() => undefined)
      // Not the modification time: the user may have saved the file long before it was to be replaced.
      if (found === undefined || !isAbandoned(path, found.ctimeMs)) return
      const keep = (version: string, file: string, isEdited: boolean) =>
        keeper.keep(version, file, isEdited ? "others" : "anybody")
      // Earlier versions put files aside under such names.
      const [, name] = /^\.kestrune-.{36}-(.+)-[\da-f]*$/s.exec(basename(path)) ?? []
      if (isAside(path)) await recoverAside(path, keep)
      else if (name !== undefined) await recoverFile(path, join(dirname(path), name), keep)
      else await rm(toPath(path), { recursive: true })
    }).pipe(Effect.ignore({ log: "Warn", message: "a leftover was not removed" }))

  for (const folder of new Set([directory, worktree])) {
    const names = yield* Effect.promise(() => readdir(toPath(folder)).catch(() => []))
    yield* Effect.forEach(names.filter(isTemporary), (name) => clear(join(folder, name)))
  }
  yield* ripgrep
    .find({ cwd: directory, pattern: "**/.kestrune-*{,/**}", limit: Infinity, hidden: true, ignored: true })
    .pipe(
      Effect.map((files) => new Set(files.map(({ path }) => join(directory, outermostTemporary(path))))),
      Effect.flatMap(Effect.forEach(clear, { discard: true })),
      Effect.ignore({ log: "Warn", message: "leftovers were not looked for" }),
      Effect.delay("3 seconds"),
      Effect.forkIn(scope)
    )
})

/** A temporary folder is handled as a whole. */
const outermostTemporary = (path: string) => /^(.*?[\\/])??\.kestrune-[^\\/]*/s.exec(path)?.[0] ?? path
