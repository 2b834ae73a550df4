// Runs TeX's programs in a folder, with a minimal environment, and in the sandbox if there is one.

import { delimiter, join, posix } from "node:path"
import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import { findProgram, type Installation } from "#desktop/local/tex/system/installation.ts"
import { run } from "#desktop/local/tex/system/run.ts"
import { SANDBOX_FOLDERS, sandboxArguments } from "#desktop/local/tex/system/sandbox.ts"

export type Programs = ReturnType<typeof createPrograms>

interface Folders {
  root: string
  /** Used as the home folder. Generated fonts and font caches are kept there. */
  home: string
  /** The working directory, relative to `root`. */
  directory: string
}

const SETTINGS = {
  LANG: "C.UTF-8",
  openout_any: "p",
  // By default, TeX breaks its messages after 79 bytes, even within a file name.
  max_print_line: "10000",
  // By default, Windows searches the working directory for programs first.
  NoDefaultCurrentDirectoryInExePath: "1"
}

/** Keeps XeTeX from running METAFONT for each size of a missing system font, which can take minutes. */
const XETEX_SETTINGS = { MKTEXTFM: "0" }

export function createPrograms(installation: Installation, folders: Folders, signal: AbortSignal) {
  const { environment, sandbox } = installation
  const visibleFolders = sandbox ? SANDBOX_FOLDERS : folders
  const cwd = join(folders.root, folders.directory)
  const sharedEnvironment = {
    ...environment,
    ...SETTINGS,
    HOME: visibleFolders.home,
    ...inputSettings(folders.directory, sandbox !== undefined)
  }

  return {
    /** The root folder as the programs see it. Their logs and SyncTeX files use this path. */
    root: visibleFolders.root,
    isSandboxed: sandbox !== undefined,
    has: (name: string) => findProgram(name, installation.folders) !== undefined,

    async run(name: string, args: readonly string[]) {
      const file = findProgram(name, installation.folders)
      if (!file) throw new CompileFailure(FAILURES.noTool(name))
      const env = { ...sharedEnvironment, ...(name === "xelatex" && XETEX_SETTINGS) }
      if (!sandbox) return run({ file, args, cwd, env }, signal)
      return run(
        { file: sandbox.bwrap, args: [...sandboxArguments(sandbox, folders), file, ...args], cwd, env },
        signal
      )
    }
  }
}

/**
 * A main file in a subfolder can name other files relative to that folder, as in a terminal, or to the project's root.
 */
function inputSettings(directory: string, isSandboxed: boolean) {
  if (directory === ".") return { openin_any: "p" }
  const path = [".", posix.relative(`/${directory}`, "/"), ""].join(delimiter)
  // "p" refuses all paths with "../". "r" allows them, so it needs the sandbox to keep TeX inside the project.
  return { openin_any: isSandboxed ? "r" : "p", TEXINPUTS: path, BIBINPUTS: path, BSTINPUTS: path }
}
