// A server that dies while it fills a worktree leaves files out, and the next commit there would delete them.

import { existsSync, globSync } from "node:fs"
import { readFile, rename } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { gitOutput, runGit, withPatterns } from "#server/project/git/run.ts"
import { Path } from "#server/runtime/global.ts"

/** Brings the missing files into every such worktree. What already lies there is left as it is. */
export const fillUnfilled = Effect.fn("Worktree.fillUnfilled")(function* () {
  const root = join(Path.data, "worktree")
  // Few have any, and the start should not wait until Node has loaded its search for names.
  if (!existsSync(root)) return
  for (const link of globSync("*/*/.git", { cwd: root }))
    yield* Effect.ignore(fill(dirname(join(root, link))), { log: "Warn" })
})

const fill = Effect.fnUntraced(function* (cwd: string) {
  const link = yield* Effect.tryPromise(() => readFile(join(cwd, ".git"), "utf8"))
  const index = join(link.replace(/^gitdir: /, "").trimEnd(), "index")
  // Git writes the index last. Where it is locked, another server is at work.
  if (!existsSync(dirname(index)) || existsSync(index) || existsSync(`${index}.lock`)) return
  yield* Effect.logInfo("filling a worktree that was cut off", { directory: cwd })
  const environment = { ...withPatterns, GIT_INDEX_FILE: `${index}.new` }
  yield* gitOutput(["read-tree", "HEAD"], { cwd, environment })
  // It counts each file that is already there as a failure.
  yield* runGit(["checkout-index", "--all", "--quiet"], { cwd, environment })
  yield* Effect.tryPromise(() => rename(`${index}.new`, index))
})
