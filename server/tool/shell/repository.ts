// Finds out whether git would show only what is in the project. A folder from somebody else can name any repository of
// this computer as its own: in the file ".git", with links, or as a source of further objects.

import { readdir, readFile } from "node:fs/promises"
import { join, resolve } from "node:path"
import { Effect } from "effect"
import { runGit } from "#server/project/git/run.ts"
import { contains, isSamePath } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"

type IsInReach = (path: string) => Promise<boolean>

const git = (cwd: string, ...args: readonly string[]) => Effect.runPromise(runGit(args, { cwd }))

/** Whether the repository of a folder keeps all that git shows of it where the agent may read. */
export async function isRepositoryInReach(folder: string, isInReach: IsInReach) {
  const { exitCode, stdout, stderr } = await git(
    folder,
    ..."rev-parse --show-cdup --absolute-git-dir --git-common-dir".split(" ")
  )
  if (exitCode !== 0) return stderr.includes("not a git repository")
  const lines = stdout.toString().split(/\r?\n/)
  // A path can have several lines.
  if (lines.length !== 4) return false
  const [root = "", own = "", common = ""] = lines.map((line) => resolve(folder, line))
  return (await isInReach(common)) ? isClosed([own, common], isInReach) : isWorkingTreeOf(own, common, root)
}

/**
 * Whether a repository elsewhere knows this working tree, as with "git worktree add" and in submodules. Only the user's
 * own git has noted that there.
 */
async function isWorkingTreeOf(own: string, common: string, root: string) {
  const [ownPlace, commonPlace, rootPlace] = await Promise.all([own, common, root].map((path) => resolveLinks(path)))
  if (!contains(commonPlace!, ownPlace!)) return false
  const [link = ""] = await linesOf(join(ownPlace!, "gitdir"))
  const { stdout } = await git(root, "config", "--file", join(ownPlace!, "config"), "core.worktree")
  const setting = stdout.toString().trim()
  const known = [link && resolve(ownPlace!, link, ".."), setting && resolve(ownPlace!, setting)].filter(Boolean)
  const places = await Promise.all(known.map((path) => resolveLinks(path)))
  return places.some((place) => isSamePath(place, rootPlace!))
}

/** Repositories that take objects from each other rarely form a longer chain. */
const maxStores = 10

/** Whether neither links nor "alternates" lead to objects elsewhere. */
async function isClosed(folders: readonly string[], isInReach: IsInReach) {
  const stores = [join(folders.at(-1)!, "objects")]
  for (const store of stores) {
    if (stores.length > maxStores || !(await isInReach(store))) return false
    const alternates = await linesOf(join(store, "info", "alternates"))
    stores.push(...alternates.filter((line) => /^[^#]/.test(line)).map((line) => resolve(store, line)))
  }
  for (const folder of [...folders, ...stores, ...stores.map((store) => join(store, "pack"))]) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    const links = entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(folder, name))
    for (const link of links) if (!(await isInReach(link))) return false
  }
  return true
}

const linesOf = (path: string) =>
  readFile(path, "utf8").then(
    (text) => text.split(/\r?\n/),
    () => []
  )
