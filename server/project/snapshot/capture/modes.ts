// Stores the permissions of files and folders. A git tree only stores whether a file is executable.

import type { Stats } from "node:fs"
import { readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { move } from "#common/node/file-in-use.ts"
import { forEachLstat, parentFoldersOf } from "#server/project/git/name.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { hasModes } from "#server/runtime/file/mode.ts"

/** Permissions other than 644 and 755, by name relative to the working tree. The names of folders end in "/". */
export type Modes = ReadonlyMap<string, number>

/** Used for 755 as well: the tree already marks these files as executable. */
export const usualMode = 0o644

interface ModesFile {
  readonly modes: readonly (readonly [string, number])[]
  /** Files that changed in the last two seconds. Git compares whole seconds, and could miss their next chmod. */
  readonly recent: readonly string[]
}

/**
 * Updates the permissions of the changed files, and returns those of all files. The caller must hold the store's lock.
 */
export async function updateModes({ worktree, gitDirectory }: Repository, changed: readonly string[]) {
  const file = join(gitDirectory, "modes.json")
  const text = await readFile(file, "utf8").catch(() => "")
  const stored = parse(text)
  const modes = new Map(stored.modes)
  const recent: string[] = []
  await forEachLstat(worktree, new Set([...stored.recent, ...withFolders(changed)]), (name, found) => {
    const isThere = found !== undefined && (name.endsWith("/") ? found.isDirectory() : found.isFile())
    const mode = isThere ? modeOf(found) : usualMode
    if (mode === usualMode || mode === 0o755) modes.delete(name)
    else modes.set(name, mode)
    if (isThere && Date.now() - found.ctimeMs < 2000) recent.push(name)
  })
  const next = JSON.stringify({ modes: [...modes], recent: recent.sort() } satisfies ModesFile)
  if (next !== text) await writeFile(`${file}.new`, next).then(() => move(`${file}.new`, file))
  return modes
}

const modeOf = ({ mode }: Stats) => (hasModes ? mode & 0o7777 : usualMode)

/** Returns the permissions that a patch must store to restore its files and their parent folders. */
export function modesBefore(names: readonly string[], before: Modes, after: Modes) {
  const entries = withFolders(names).flatMap((name) =>
    before.has(name) || (after.has(name) && !name.endsWith("/")) ? [[name, before.get(name) ?? usualMode] as const] : []
  )
  return entries.length === 0 ? {} : { modes: Object.fromEntries(entries) }
}

export function withExecution(mode: number, isExecutable: boolean) {
  if (isExecutable === ((mode & 0o100) !== 0)) return mode
  return isExecutable ? mode | ((mode & 0o444) >> 2) : mode & ~0o111
}

const withFolders = (names: readonly string[]) =>
  names.flatMap((name) => [name, ...parentFoldersOf(name).map((folder) => `${folder}/`)])

/** A power failure can leave the file empty. */
function parse(text: string): ModesFile {
  try {
    return JSON.parse(text)
  } catch {
    return { modes: [], recent: [] }
  }
}
