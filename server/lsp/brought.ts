// Holds back the language servers and formatters that would run what a folder brings for them, until the user has agreed:
// the programs themselves, their plugins, and settings that are code.

import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import { Config } from "#server/config/config.ts"
import type { ProgramKind } from "#server/config/trust/agreement.ts"
import { foldersUp, FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, type Instance, projectRoot } from "#server/runtime/instance/instance.ts"
import { firstProgram } from "#server/runtime/process/which.ts"

/**
 * A file or folder by which a project has a program run code of its own, in small letters. In its first name,
 * a star stands for anything. With a word, it is a JSON file that has this word in it.
 */
export type Sign = string | readonly [file: string, word: string]

export interface Program {
  readonly id: string
  /** None when it runs nothing of a project, whatever that holds. */
  readonly signs: readonly Sign[]
}

type ProjectFolders = Pick<Instance, "directory" | "worktree">

/** Tells whether a program may serve a file, or any. What has to wait is listed with the folder's settings that do. */
export const makeGate = Effect.fnUntraced(function* (kind: ProgramKind, programs: readonly Program[]) {
  const config = yield* Config
  const fs = yield* FSUtil
  const instance = yield* currentInstance
  // An agreement opens the folder anew.
  if (programs.length === 0 || (yield* config.mayRun(kind))) return () => Effect.succeed(true)
  const listed = yield* findAround(instance, programs)
  yield* config.mayRun(kind, listed)

  return Effect.fnUntraced(
    function* (program: Program, path?: string) {
      if (program.signs.length === 0) return true
      // The project may have grown since it was opened, and hold more folders than were looked at then.
      const sign = listed.get(program.id) ?? (path && (yield* findFor(path, program, instance)))
      return sign === undefined || (yield* config.mayRun(kind, new Map([[program.id, sign]])))
    },
    Effect.provideService(FSUtil, fs)
  )
})

/** Where each program has found its first sign. */
type Found = Map<string, string>

const maxFolders = 500

/** Looks above the open folder and, nearest first, below it. */
const findAround = Effect.fnUntraced(function* (instance: ProjectFolders, programs: readonly Program[]) {
  const found: Found = new Map()
  yield* findAbove(dirname(instance.directory), programs, instance, found)
  const folders = [instance.directory]
  for (const folder of folders) {
    const entries = yield* findIn(folder, programs, found)
    const below = entries.filter(({ name, type }) => type === "directory" && !/^(node_modules|\.git)$/i.test(name))
    folders.push(...below.slice(0, maxFolders - folders.length).map(({ name }) => join(folder, name)))
  }
  return found
})

const findFor = Effect.fnUntraced(function* (path: string, program: Program, instance: ProjectFolders) {
  if (program.signs.some((sign) => nameTest(sign)(basename(path).toLowerCase()))) return path
  const found: Found = new Map()
  yield* findAbove(dirname(path), [program], instance, found)
  return found.get(program.id)
})

/** Beyond the project, programs look only for packages and their manifests. What lies in the home directory is the user's. */
const findAbove = Effect.fnUntraced(function* (
  start: string,
  programs: readonly Program[],
  instance: ProjectFolders,
  found: Found
) {
  const ofPackages = programs.map(({ id, signs }) => ({ id, signs: signs.filter(isOfPackage) }))
  for (const folder of foldersUp(start).filter((folder) => !contains(folder, Path.home))) {
    yield* findIn(folder, contains(projectRoot(instance), folder) ? programs : ofPackages, found)
  }
})

const isOfPackage = (sign: Sign) => typeof sign !== "string" || sign.startsWith("node_modules")

const findIn = Effect.fnUntraced(function* (folder: string, programs: readonly Program[], found: Found) {
  const fs = yield* FSUtil
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(folder), () => [])
  // Many disks take large and small letters for the same. Others may hold both, and only one is of any use.
  const names = entries.map(({ name }) => [name, name.toLowerCase()] as const)
  for (const { id, signs } of programs) {
    for (const sign of signs) {
      const isSign = nameTest(sign)
      for (const [name, small] of names) {
        if (found.has(id) || !isSign(small)) continue
        const path = yield* followSign(join(folder, name), sign)
        if (path !== undefined) found.set(id, path)
      }
    }
  }
  return entries
})

/** There are tens of thousands of names, so this is no regular expression. */
function nameTest(sign: Sign) {
  const [first = ""] = typeof sign === "string" ? sign.split("/") : sign
  const [start = "", end] = first.split("*")
  return (name: string) => (end === undefined ? name === start : name.startsWith(start) && name.endsWith(end))
}

const followSign = Effect.fnUntraced(function* (start: string, sign: Sign) {
  const fs = yield* FSUtil
  if (typeof sign === "string") {
    const path = join(start, ...sign.split("/").slice(1))
    // On Windows, a program has an ending.
    return (yield* fs.existsSafe(path)) ? path : firstProgram([path])
  }
  // The program may be able to read what we can't.
  const content = yield* Effect.orElseSucceed(fs.readJson(start), () => sign[1])
  return JSON.stringify(content).includes(JSON.stringify(sign[1])) ? start : undefined
})

/** With a command of the user's, a program is her own word, unless that leads into the folder. */
export const signsOfCommand = (command: readonly string[]): readonly Sign[] =>
  command.flatMap((word) => {
    const path = word.replaceAll("\\", "/").replace(/^(\.\/)+/, "")
    if (/^(npx|npm|pnpm|yarn|bunx?)(\.cmd|\.exe)?$/.test(path)) return ["node_modules", "package.json"]
    return path.includes("/") && !/^([a-z]:)?\/|^[-@$]|:\/\//i.test(path)
      ? path.replace(/^[^/]+/, (first) => first.toLowerCase())
      : []
  })
