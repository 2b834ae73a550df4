// Finds the hooks of a repository: programs that git starts at certain commands, such as before a commit.

import { readdir, readFile, stat } from "node:fs/promises"
import { basename, dirname, isAbsolute, join } from "node:path"
import { Effect } from "effect"
import { hostOf } from "#server/runtime/file/path.ts"
import { Hash } from "#server/runtime/hash.ts"

export interface Hooks {
  /** The files and folders with the hooks, each with a hash of its content. Leaves out those that need no agreement. */
  readonly found: readonly (readonly [path: string, hash: string])[]
  /**
   * Whether no others can run. The hooks of git-lfs must run, because a push would otherwise leave out the large files.
   */
  readonly isHarmless: boolean
  /** The files and folders whose state this result depends on. */
  readonly paths: readonly string[]
}

const noneFound: Hooks = { found: [], isHarmless: false, paths: [] }

/** `setting` is "core.hooksPath", if there is one. */
export const findHooks = (
  root: string,
  folder: string,
  setting: { readonly value: string; readonly isUsers: boolean } | undefined
) =>
  Effect.promise(async (): Promise<Hooks> => {
    if (setting?.isUsers && isOwnPath(setting.value)) return { ...noneFound, isHarmless: true }
    if (setting?.value === "") return noneFound
    if (hostOf(folder) !== undefined && hostOf(folder) !== hostOf(root)) return { ...noneFound, found: [[folder, ""]] }

    const files = await filesIn(folder)
    const hooks = files.filter(({ path, isProgram }) => isProgram && hookName.test(basename(path)))
    if (setting === undefined && hooks.every(({ text }) => largeFileHook.test(text)))
      return { found: [], isHarmless: true, paths: pathsOf(folder, files) }
    const found = hooks.map(({ path, text }) => [path, Hash.fast(text)] as const)
    if (basename(folder) !== "_" || hooks.length === 0) return { ...noneFound, found, paths: pathsOf(folder, files) }

    // Husky fills its folder "_" with a file for every hook, which runs the script of that name beside the folder.
    const huskyScripts = await filesIn(dirname(folder))
    const folderHash = Hash.fast(files.map(({ path, text }) => `${path}\n${text}`).join("\0"))
    return {
      ...noneFound,
      found: [[folder, folderHash], ...huskyScripts.map(({ path, text }) => [path, Hash.fast(text)] as const)],
      paths: [...pathsOf(folder, files), ...pathsOf(dirname(folder), huskyScripts)]
    }
  })

/** A relative path would point into the working tree. */
export const isOwnPath = (path: string) => isAbsolute(path) || path.startsWith("~")

interface File {
  readonly path: string
  readonly text: string
  /** Git ignores hooks that the system doesn't count as programs. */
  readonly isProgram: boolean
}

const pathsOf = (folder: string, files: readonly File[]) => [folder, ...files.map(({ path }) => path)]

async function filesIn(folder: string): Promise<readonly File[]> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => hookName.test(name) || huskyHelper.test(name))
  const files = names.map(async (name) => {
    const path = join(folder, name)
    const found = await stat(path).catch(() => undefined)
    if (!found?.isFile()) return []
    const text = found.size > maxBytes ? `${found.size} ${found.mtimeMs}` : await readFile(path, "latin1")
    return { path, text, isProgram: process.platform === "win32" || (found.mode & 0o111) !== 0 }
  })
  return (await Promise.all(files)).flat()
}

const maxBytes = 1024 * 1024

/**
 * Leaves out the examples that git puts into each new repository. Many file systems ignore case, and on Windows git also
 * runs "pre-commit.exe".
 */
const hookName =
  /^((pre|post|prepare|proc|push|reference|sendemail|fsmonitor|p4)-[a-z-]+|(commit|applypatch)-msg|update)(\.exe)?$/iu
/** Husky's hooks consist of a call of this file. */
const huskyHelper = /^(h|husky\.sh)$/

/** Matches a hook as "git lfs install" writes it. */
const largeFileHook =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (echo|printf) >&2( "[^"$`]*")+; exit 2; \}\ngit lfs (pre-push|post-(checkout|commit|merge)) "\$@"\n?$/
