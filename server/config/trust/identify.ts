// Identifies a setting for an agreement: its text, and the project's files that it would run.

import { readFile, stat } from "node:fs/promises"
import { basename, dirname, extname, join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import { Effect } from "effect"
import type { HeldSetting } from "#common/records/trust.ts"
import { runsProgram } from "#common/safety/trust-program.ts"
import { configFolderName, resolveSettingPath } from "#server/config/paths.ts"
import { fillVariables } from "#server/config/text/placeholder.ts"
import type { FolderSetting, OpenFolder } from "#server/config/trust/agreement.ts"
import type { WithheldSetting } from "#server/config/trust/withhold.ts"
import { Glob } from "#server/runtime/file/glob.ts"
import { contains } from "#server/runtime/file/path.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Hash } from "#server/runtime/hash.ts"

export interface IdentifiedSetting extends HeldSetting, FolderSetting {}

export const identifySetting = (
  { kind, detail, value, isOnlyListed = false }: WithheldSetting,
  source: string,
  { directory, root }: OpenFolder
): Effect.Effect<IdentifiedSetting> =>
  Effect.promise(async () => {
    // Git runs its programs in the root of the working tree.
    const baseFolders = kind === "git" ? [root] : [dirname(source), directory, root]
    const namedFiles = [
      ...(runsProgram({ kind }) ? await findNamedFiles(value, baseFolders, root) : []),
      ...(await findInsertedFiles(value, dirname(source), root))
    ]
    const code = await hashFilesAndImports(namedFiles, root)
    const id = Hash.fast(JSON.stringify([source, kind, value, code]))
    return { kind, detail, source, id, folder: folderOf(source), isOnlyListed }
  })

/** Identifies a set of withheld settings. */
export const fingerprint = (held: readonly IdentifiedSetting[]) => Hash.fast(held.map(({ id }) => id).join())

/** Returns the folder that a settings file configures. */
function folderOf(source: string) {
  const names = source.split(/[\\/]/)
  const at = names.indexOf(configFolderName)
  return at < 0 ? dirname(source) : resolve(source, ...names.slice(at).map(() => ".."))
}

/**
 * Finds the project's files that a setting names. A plugin is a module; in a command, any word may be a script. Paths
 * outside of the project are not even looked up: that could contact a computer of the author's choice.
 */
async function findNamedFiles(value: unknown, baseFolders: readonly string[], root: string) {
  const words = new Set(stringsIn(value).flatMap((text) => [text, ...text.split(/[\s"'`;|&()]+/)]))
  const paths = [...words].slice(0, maxWords).flatMap((word) => {
    if (word.startsWith("file://")) return pathOf(word)
    return baseFolders.flatMap((place) => possiblePathsOf(word).map((name) => resolve(place, name)))
  })
  const projectPaths = [...new Set(paths)].filter((path) => contains(root, path))
  const found = projectPaths.flatMap((path) => [
    modulesAt(path),
    ...(baseFolders.includes(path) ? [] : [pythonFilesAt(path)])
  ])
  return (await Promise.all(found)).flat()
}

/** Finds the project's files that placeholders insert into a setting. */
async function findInsertedFiles(value: unknown, folder: string, root: string) {
  const names = stringsIn(value).flatMap((text) => [...fillVariables(text, {}).matchAll(/\{file:([^}]+)\}/g)])
  const paths = names.map(([, name = ""]) => resolveSettingPath(folder, name)).filter((path) => contains(root, path))
  const found = await Promise.all(paths.map((path) => stat(path).catch(() => undefined)))
  return paths.filter((_, index) => found[index]?.isFile())
}

/** Each word costs dozens of file lookups. */
const maxWords = 1000

/** Returns the paths that a word of a command can stand for: a file, a module of Python, or an installed package. */
function possiblePathsOf(word: string) {
  if (word === "") return []
  if (/^g?make$/.test(word)) return makefiles
  const [module = ""] = word.split(".")
  const installed = word.replace(/(.)@.*/, "$1")
  return [word, ...(module === "" ? [] : [module]), `node_modules/.bin/${installed}`, `node_modules/${installed}`]
}

const makefiles = ["GNUmakefile", "makefile", "Makefile"]

const stringsIn = (value: unknown): readonly string[] =>
  typeof value === "string" ? [value] : value instanceof Object ? Object.values(value).flatMap(stringsIn) : []

function pathOf(url: string) {
  try {
    return fileURLToPath(url)
  } catch {
    return []
  }
}

const isShellScript = (path: string, text: string) =>
  /\.[bkz]?sh$/i.test(path) || makefiles.includes(basename(path)) || /^#!.*sh\b/.test(text)

/** A shell script also names data, which changes often. */
const isProgram = (path: string) => /(\.(py|rb|r|pl|lua|jl|[bkz]?sh|[cm]?[jt]s)|[\\/][^.\\/]+)$/i.test(path)

const codeTypes = ["ts", "mts", "js", "mjs", "cjs"]
const isManifest = (path: string) => basename(path) === "package.json"
const isCode = (path: string) => codeTypes.includes(extname(path).slice(1)) || isManifest(path)

/** Returns the files that an import of this path could load. */
async function modulesAt(path: string): Promise<readonly string[]> {
  const entry = await stat(path).catch(() => undefined)
  if (entry?.isFile()) return [path]
  // TypeScript files may be imported by the name of their compiled file.
  const others = [
    path.replace(/js$/, "ts"),
    join(path, "package.json"),
    ...codeTypes.flatMap((type) => [`${path}.${type}`, join(path, `index.${type}`)])
  ]
  const found = await Promise.all(others.map((other) => stat(other).catch(() => undefined)))
  return others.filter((_, index) => found[index]?.isFile())
}

/** Returns the files of a Python module. All files of a package count, since it can import each of them. */
async function pythonFilesAt(path: string): Promise<readonly string[]> {
  const isFile = async (file: string) => (await stat(file).catch(() => undefined))?.isFile()
  if (await isFile(`${path}.py`)) return [`${path}.py`]
  const isPackage = (await isFile(join(path, "__main__.py"))) || (await isFile(join(path, "__init__.py")))
  return isPackage ? (await Glob.scan("**/*.py", { cwd: path, absolute: true })).slice(0, maxFiles) : []
}

/** Limits the files that are read, since the folder waits for this. */
const maxFiles = 1000
const maxBytes = 4 * 1024 * 1024

/**
 * Returns the given files, the programs that a shell script among them calls, and all their imports inside of the
 * project, with a hash of their content.
 */
async function hashFilesAndImports(namedFiles: readonly string[], root: string) {
  const found = new Map<string, string>()
  const queue = [...namedFiles]
  for (let file = queue.pop(); file !== undefined && found.size < maxFiles; file = queue.pop()) {
    const path = await realPath(file)
    if (found.has(path) || !contains(root, path)) continue
    const entry = await stat(path)
    // Reading a pipe would never end.
    if (!entry.isFile()) continue
    const { size, mtimeMs } = entry
    // A larger file is data or a bundled program, and isn't read.
    const text = size > maxBytes ? `${size} ${mtimeMs}` : await readFile(path, "latin1")
    found.set(path, Hash.fast(text))
    if (namedFiles.includes(file) && isShellScript(path, text)) {
      queue.push(...(await findNamedFiles(text, [dirname(path), root], root)).filter(isProgram))
    }
    if (!isCode(path)) continue
    const names = text.matchAll(isManifest(path) ? /"([^"\n]+)"/g : /["'](\.\.?\/[^"'\n]+)["']/g)
    const imports = Array.from(names, ([, name = ""]) => join(dirname(path), name))
    queue.push(...(await Promise.all(imports.map(modulesAt))).flat().filter(isCode))
  }
  return [...found].toSorted(([one], [other]) => (one < other ? -1 : 1))
}
