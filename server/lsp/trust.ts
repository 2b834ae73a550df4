// Language servers, formatters and MCP servers can run code from the project: the programs themselves, their plugins, and
// settings that are code. This module finds it, and holds language servers and formatters back until the user has
// allowed it.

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
 * A file or folder which means that a program would run code from the project. Names are in lower case, and "*" in the
 * first segment matches anything. With a word, it is a JSON file that contains this word.
 */
export type Sign = string | readonly [file: string, word: string]

export interface Program {
  readonly id: string
  /** Empty if the program never runs code from a project. */
  readonly signs: readonly Sign[]
}

type ProjectFolders = Pick<Instance, "directory" | "worktree">

/**
 * Returns a function that tells whether a program may run for a file, or at all. What needs permission is also reported
 * to `Config`, which shows it to the user.
 */
export const makeTrustCheck = Effect.fnUntraced(function* (kind: ProgramKind, programs: readonly Program[]) {
  const config = yield* Config
  const fs = yield* FSUtil
  const instance = yield* currentInstance
  // The result can be kept: when the user gives permission, the instance is reloaded.
  if (programs.length === 0 || (yield* config.mayRun(kind))) return () => Effect.succeed(true)
  const foundSigns = yield* findSignsAround(instance, programs)
  yield* config.mayRun(kind, foundSigns)

  return Effect.fnUntraced(
    function* (program: Program, path?: string) {
      if (program.signs.length === 0) return true
      // The project may have changed since it was opened, or have more folders than were searched then.
      const sign = foundSigns.get(program.id) ?? (path && (yield* findSignFor(path, program, instance)))
      return sign === undefined || (yield* config.mayRun(kind, new Map([[program.id, sign]])))
    },
    Effect.provideService(FSUtil, fs)
  )
})

/** The first sign that was found for each program. */
type SignsByProgram = Map<string, string>

const maxFolders = 500

/** Searches above the open folder, then breadth-first below it. */
const findSignsAround = Effect.fnUntraced(function* (instance: ProjectFolders, programs: readonly Program[]) {
  const found: SignsByProgram = new Map()
  yield* collectSignsAbove(dirname(instance.directory), programs, instance, found)
  const folders = [instance.directory]
  for (const folder of folders) {
    const entries = yield* collectSignsIn(folder, programs, found)
    const subfolders = entries.filter(({ name, type }) => type === "directory" && !/^(node_modules|\.git)$/i.test(name))
    folders.push(...subfolders.slice(0, maxFolders - folders.length).map(({ name }) => join(folder, name)))
  }
  return found
})

const findSignFor = Effect.fnUntraced(function* (path: string, { signs }: Program, instance: ProjectFolders) {
  const isSign = signs.some((sign) => nameTest(sign)(basename(path).toLowerCase()))
  return isSign ? path : yield* findSign(signs, dirname(path), instance)
})

/** Returns the first sign in a folder or, if an instance is given, above it. */
export const findSign = Effect.fnUntraced(function* (
  signs: readonly Sign[],
  folder: string,
  instance?: ProjectFolders
) {
  const found: SignsByProgram = new Map()
  const programs = signs.length === 0 ? [] : [{ id: "", signs }]
  yield* instance === undefined
    ? collectSignsIn(folder, programs, found)
    : collectSignsAbove(folder, programs, instance, found)
  return found.get("")
})

/**
 * Adds the signs in a folder and above it to `found`. Outside the project, programs look only for packages and their
 * manifests. The home directory and the folders above it are skipped, since they hold the user's own files.
 */
const collectSignsAbove = Effect.fnUntraced(function* (
  start: string,
  programs: readonly Program[],
  instance: ProjectFolders,
  found: SignsByProgram
) {
  const packagePrograms = programs.map(({ id, signs }) => ({ id, signs: signs.filter(isPackageSign) }))
  for (const folder of foldersUp(start).filter((folder) => !contains(folder, Path.home))) {
    yield* collectSignsIn(folder, contains(projectRoot(instance), folder) ? programs : packagePrograms, found)
  }
})

const isPackageSign = (sign: Sign) =>
  typeof sign !== "string" ||
  sign.startsWith("node_modules") ||
  packageManagers.some(({ files }) => files.includes(sign))

/** Adds the signs in a folder to `found`, and returns the folder's entries. */
const collectSignsIn = Effect.fnUntraced(function* (
  folder: string,
  programs: readonly Program[],
  found: SignsByProgram
) {
  const fs = yield* FSUtil
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(folder), () => [])
  // Names are compared in lower case because many file systems ignore case. On the others both spellings can exist, so
  // every match is checked.
  const names = entries.map(({ name }) => [name, name.toLowerCase()] as const)
  for (const { id, signs } of programs) {
    for (const sign of signs) {
      const isSign = nameTest(sign)
      for (const [name, lowerCaseName] of names) {
        if (found.has(id) || !isSign(lowerCaseName)) continue
        const path = yield* followSign(join(folder, name), sign)
        if (path !== undefined) found.set(id, path)
      }
    }
  }
  return entries
})

/** Not a regular expression, because it runs on tens of thousands of names. */
function nameTest(sign: Sign) {
  const [first = ""] = typeof sign === "string" ? sign.split("/") : sign
  const [start = "", end] = first.split("*")
  return (name: string) => (end === undefined ? name === start : name.startsWith(start) && name.endsWith(end))
}

const followSign = Effect.fnUntraced(function* (start: string, sign: Sign) {
  const fs = yield* FSUtil
  if (typeof sign === "string") {
    const path = join(start, ...sign.split("/").slice(1))
    // On Windows, programs have an extension such as ".exe".
    return (yield* fs.existsSafe(path)) ? path : firstProgram([path])
  }
  // A file that can't be parsed counts as a match, because the program may still be able to read it.
  const content = yield* Effect.orElseSucceed(fs.readJson(start), () => sign[1])
  return JSON.stringify(content).includes(JSON.stringify(sign[1])) ? start : undefined
})

/**
 * Signs for a command that the user has configured. The command is trusted, except for files of the project, R, and
 * package managers and build tools, which run what the project has installed or describes.
 */
export const signsOfCommand = (command: readonly string[]) => [
  ...signsOfFiles(command),
  ...signsOfManagers(command),
  ...signsOfR(command)
]

/** Programs that look for packages, tasks and settings in their working directory and above it, and what they look for. */
const packageManagers: readonly { readonly name: RegExp; readonly files: readonly string[] }[] = [
  {
    name: /^(npx|npm|pnpm|pnpx|yarn|bunx?|deno)$/,
    files: ["node_modules", "package.json", ".npmrc", ".yarnrc*", ".pnpmfile.*", "bunfig.toml", "deno.json*"]
  },
  {
    name: /^(uv|poetry|pipenv|pdm|hatch|pixi)$/,
    files: ["pyproject.toml", "uv.toml", "pipfile", "pixi.toml", ".venv"]
  },
  // These load variables from there, which can have Node run any module.
  { name: /^bunx?$/, files: [".env*"] },
  // Version managers replace these programs, and such a file can name the folder of the version to run.
  { name: /^(npx|pnpx|bunx|uvx)$/, files: [".tool-versions"] },
  { name: /^(just|task|go-task)$/, files: ["justfile", ".justfile", "taskfile*"] },
  { name: /^(go|cargo)$/, files: ["go.mod", "go.work", "cargo.toml", ".cargo"] },
  {
    name: /^(mvnw?|gradlew?)$/,
    files: ["pom.xml", ".mvn", "build.gradle*", "settings.gradle*", "init.gradle*", "gradle.properties"]
  },
  { name: /^((docker|podman)-)?compose$/, files: ["compose*", "docker-compose*"] },
  { name: /^x?stata/, files: ["profile.do", "*.ado"] },
  { name: /^(jupyter|ipython)/, files: ["jupyter*", "ipython*"] }
]

export function signsOfManagers(command: readonly string[]): readonly Sign[] {
  const names = withInnerWords(command).map(programName)
  return packageManagers.flatMap(({ name, files }) => (names.some((word) => name.test(word)) ? files : []))
}

/**
 * Programs that run code which they are given. cmd.exe is missing: on Windows, it only starts the program that it is
 * given, such as npx.
 */
const interpreters =
  /^(r|rscript|rterm|radian|python|pythonw|pypy|ipython|py|node|nodejs|deno|bun|tsx|ts-node|perl|ruby|julia|lua|luajit|texlua|php|octave|octave-cli|matlab|java|dotnet|tclsh|make|sh|bash|dash|zsh|ksh|fish|nu|pwsh|powershell)[\d.]*$/

export const isInterpreted = (command: readonly string[]) =>
  withInnerWords(command).some((word) => interpreters.test(programName(word)))

/**
 * Whether the command only starts a published package or a container, which take nothing from the folder but what
 * `signsOfManagers` lists.
 */
export function isPublished(command: readonly string[]) {
  // On Windows, the command may begin with "cmd /c".
  const [program = "", action] = command.map(programName).filter((word) => !/^(cmd|[a-z])$/.test(word))
  const isPackage = /^(npx|pnpx|bunx|uvx)$/.test(program) && !namesLocalPackage(command)
  return isPackage || (/^(docker|podman)$/.test(program) && action === "run")
}

const beforePackage = /^(npx|pnpx|bunx|uvx|-y|--yes|-p|--package|--from|--with(-editable)?)$/

/** Whether the package is a folder of the project, as in "npx ./server" and "uvx --from=. server". */
const namesLocalPackage = (command: readonly string[]) =>
  command
    .flatMap((word) => word.split("="))
    .some(
      (word, index, words) => /^\.\.?([\\/]|$)/.test(word) && beforePackage.test(programName(words[index - 1] ?? ""))
    )

/** R loads these files from its working directory, whatever it is told to run. */
const filesOfR = [".rprofile", ".renviron", ".rdata"]

const signsOfR = (command: readonly string[]) =>
  withInnerWords(command).some((word) => /^(r|rscript|rterm|radian)$/.test(programName(word))) ? filesOfR : []

/** In "bash -c 'npx server'", the programs are inside of a word. */
const withInnerWords = (command: readonly string[]) => command.flatMap((word) => word.split(/[\s"'`;|&()]+/))

const programName = (word: string) => word.replace(/^.*[\\/]|\.(bat|cmd|exe)$/gi, "").toLowerCase()

/** Signs for the words of a command that can name a program or module of the project. */
export function signsOfFiles(command: readonly string[]): readonly Sign[] {
  const files = command.flatMap((word) => {
    const path = word.replaceAll("\\", "/").replace(/^(\.\/)+/, "")
    const isFile = (path.includes("/") || isScript.test(path)) && !/^([a-z]:)?\/|^[-@$]|:\/\//i.test(path)
    return isFile ? path.replace(/^[^/]+/, (first) => first.toLowerCase()) : []
  })
  return [...files, ...signsOfModule(command)]
}

function signsOfModule(command: readonly string[]): readonly Sign[] {
  const words = withInnerWords(command)
  const option = indexOfCodeOption(words) ?? -1
  const [module = ""] = words[option]?.endsWith("m") ? (words[option + 1]?.toLowerCase().split(".") ?? []) : []
  return module === "" ? [] : [module, `${module}.*`]
}

const isScript = /\.(py|rb|r|pl|lua|jl|php|sh|ps1|jar|[cm]?[jt]s)$/i

/** The place of the option with which Python is told to run a module ("-m") or a text ("-c"). */
function indexOfCodeOption(command: readonly string[]) {
  const python = command.findIndex((word) => /^(python|pypy)[\d.]*$|^py$/.test(programName(word)))
  if (python < 0) return undefined
  const isOption = (word: string) => /^-[A-Za-z]*[cm]$/.test(word)
  const isValue = (index: number) => /^-[WX]$/.test(command[index - 1]!)
  // What follows the name of a script are arguments of the script.
  const found = command.findIndex(
    (word, index) => index > python && (isOption(word) || !(word.startsWith("-") || isValue(index)))
  )
  return found >= 0 && isOption(command[found]!) ? found : undefined
}

/**
 * Python's options "-m" and "-c" also search the working directory, where any file could replace a module that the
 * program imports. This runs the same code, but without that directory, unless the module itself is there.
 */
export const withoutFolderModules = Effect.fnUntraced(function* (command: readonly string[], folder: string) {
  const index = indexOfCodeOption(command)
  if (index === undefined || (yield* findSign(signsOfModule(command), folder)) !== undefined) return command
  const option = command[index]!
  const run = option.endsWith("m")
    ? "import runpy; runpy._run_module_as_main(sys.argv.pop(1))"
    : "exec(sys.argv.pop(1))"
  return [
    ...command.slice(0, index),
    option.replace(/m$/, "c"),
    `import sys; del sys.path[0]; ${run}`,
    ...command.slice(index + 1)
  ]
})
