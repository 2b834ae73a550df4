// Finds the user's TeX installation, and checks whether its programs can run in the sandbox.

import { existsSync, realpathSync } from "node:fs"
import { mkdtemp, rm } from "node:fs/promises"
import { homedir, tmpdir } from "node:os"
import { delimiter, dirname, isAbsolute, join, relative } from "node:path"
import { run } from "#desktop/local/tex/system/run.ts"
import { type Sandbox, sandboxArguments } from "#desktop/local/tex/system/sandbox.ts"

export interface Installation {
  /** Searched for programs: the folder of the engine, then the user's PATH. */
  folders: readonly string[]
  /** The environment variables that TeX's programs get from the user. */
  environment: NodeJS.ProcessEnv
  sandbox: Sandbox | undefined
  /** The folders with TeX's own files. Empty if they are not known, or if the sandbox confines TeX. */
  trees: readonly string[]
}

/** MiKTeX's program for its settings. */
export const MIKTEX_SETUP = "initexmf"

const PERSONAL_TREE = "$TEXMFHOME"
const TREES = [
  PERSONAL_TREE,
  "$TEXMFDIST",
  "$TEXMFLOCAL",
  "$TEXMFSYSVAR",
  "$TEXMFSYSCONFIG",
  "$TEXMFROOT/texmf.cnf",
  "$TEXMFROOT/tlpkg"
]
const INHERITED = ["TZ", ...(process.platform === "win32" ? ["SystemRoot", "ComSpec", "APPDATA", "LOCALAPPDATA"] : [])]

/** Returns a function that finds the installation with a program. Each installation is examined only once. */
export function createInstallationFinder(environment: NodeJS.ProcessEnv) {
  const installations = new Map<string, Installation>()
  return async (program: string, signal: AbortSignal) => {
    const file = findProgram(program, searchPath(environment))
    if (!file) return undefined
    // The PATH may have only a link to the program, in a folder that the sandbox doesn't include.
    const folder = dirname(realpathSync(file))
    const installation = installations.get(folder) ?? (await examineInstallation(folder, environment, signal))
    installations.set(folder, installation)
    return installation
  }
}

export const findProgram = (name: string, folders: readonly string[]) =>
  folders.map((folder) => join(folder, process.platform === "win32" ? `${name}.exe` : name)).find(existsSync)

/** Without relative entries, which would find programs among the project's files. */
const searchPath = (environment: NodeJS.ProcessEnv) => (environment["PATH"] ?? "").split(delimiter).filter(isAbsolute)

async function examineInstallation(
  folder: string,
  userEnvironment: NodeJS.ProcessEnv,
  signal: AbortSignal
): Promise<Installation> {
  const folders = [...new Set([folder, ...searchPath(userEnvironment)])]
  const home = userEnvironment["HOME"] ?? homedir()
  const containsHome = (path: string) => !relative(path, home).startsWith("..")
  const dataHome = userEnvironment["XDG_DATA_HOME"] || join(home, ".local/share")
  const kpsewhich = findProgram("kpsewhich", folders)
  const trees = kpsewhich ? await treesOf(kpsewhich, userEnvironment, signal) : []
  const environment = {
    ...Object.fromEntries(INHERITED.map((name) => [name, userEnvironment[name]])),
    PATH: folders.join(delimiter),
    // TeX gets a temporary home folder, so it needs the paths of the user's own packages and fonts.
    TEXMFHOME: trees[TREES.indexOf(PERSONAL_TREE)],
    XDG_DATA_HOME: dataHome
  }

  const ownTrees = async () =>
    (await ownTreesOf(folders, userEnvironment, signal)).filter((path) => !containsHome(path))
  const bwrap = process.platform === "linux" ? findProgram("bwrap", searchPath(userEnvironment)) : undefined
  if (!bwrap || !kpsewhich) return { folders, environment, sandbox: undefined, trees: await ownTrees() }
  const readable = [folder, join(dataHome, "fonts"), ...trees.flatMap((tree) => tree.split(/[{},:]/))]
    .filter(isAbsolute)
    .filter((path) => !containsHome(path))
  const sandbox = { bwrap, readable, homeFonts: join(home, ".fonts") }
  const isSandboxed = await canRunSandbox(sandbox, kpsewhich, signal)
  return isSandboxed
    ? { folders, environment, sandbox, trees: [] }
    : { folders, environment, sandbox: undefined, trees: await ownTrees() }
}

/** Returns the real paths of the folders in which TeX looks for its own files and the user's packages. */
async function ownTreesOf(folders: readonly string[], env: NodeJS.ProcessEnv, signal: AbortSignal) {
  const [name, argument] = findProgram(MIKTEX_SETUP, folders)
    ? [MIKTEX_SETUP, "--report"]
    : ["kpsewhich", "-expand-path={$TEXMF,$TEXMFCNF,$TEXMFROOT}"]
  const file = findProgram(name, folders)
  if (!file) return []
  const { stdout } = await run({ file, args: [argument], cwd: dirname(file), env }, signal)
  const paths =
    name === MIKTEX_SETUP
      ? Array.from(stdout.matchAll(/^Root ?\d+: *(.+?)\r?$/gm), ([, path = ""]) => path)
      : stdout.trim().split(delimiter)
  if (!paths.some(existsSync)) console.warn(`${name} did not name TeX's folders`, stdout)
  return paths.filter(existsSync).map((path) => realpathSync.native(path))
}

async function treesOf(kpsewhich: string, env: NodeJS.ProcessEnv, signal: AbortSignal) {
  const args = [`-expand-var=${TREES.join("|")}`]
  const { code, stdout, stderr } = await run({ file: kpsewhich, args, cwd: dirname(kpsewhich), env }, signal)
  if (code === 0) return stdout.trim().split("|")
  console.warn("kpsewhich did not name TeX's folders", stderr)
  return []
}

/** Tries the sandbox. Many containers and some distributions forbid the namespaces that bubblewrap needs. */
async function canRunSandbox(sandbox: Sandbox, kpsewhich: string, signal: AbortSignal) {
  const empty = await mkdtemp(join(tmpdir(), "quorvel-tex-"))
  try {
    const args = [...sandboxArguments(sandbox, { root: empty, home: empty, directory: "." }), kpsewhich, "--version"]
    const { code, stderr } = await run({ file: sandbox.bwrap, args, cwd: empty, env: {} }, signal)
    if (code !== 0) console.warn("TeX runs without a sandbox, because bubblewrap failed:", stderr)
    return code === 0
  } finally {
    await rm(empty, { recursive: true, force: true })
  }
}
