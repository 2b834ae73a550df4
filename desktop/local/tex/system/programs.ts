// TeX's programs as they are run in one folder: with a bare environment, and inside the sandbox where there is one.

import { delimiter, join, posix } from "node:path"
import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import { findProgram, type Installation } from "#desktop/local/tex/system/installation.ts"
import { run } from "#desktop/local/tex/system/run.ts"
import { INSIDE, wallArguments } from "#desktop/local/tex/system/wall.ts"

export type Programs = ReturnType<typeof programsIn>

interface Place {
  root: string
  /** Stands for the home folder, and keeps generated fonts and font caches. */
  home: string
  /** The working directory, relative to `root`. */
  directory: string
}

const SETTINGS = {
  LANG: "C.UTF-8",
  openout_any: "p",
  // TeX would break its messages at 79 bytes, also inside a file's name.
  max_print_line: "10000",
  // Windows would look for programs among the project's files.
  NoDefaultCurrentDirectoryInExePath: "1"
}

/** XeTeX would ask METAFONT for each missing system font, in each size: a template with Windows fonts took minutes. */
const XETEX_SETTINGS = { MKTEXTFM: "0" }

export function programsIn({ folders, environment, wall }: Installation, place: Place, signal: AbortSignal) {
  const seen = wall ? INSIDE : place
  const cwd = join(place.root, place.directory)
  const shared = { ...environment, ...SETTINGS, HOME: seen.home, ...readingRules(place.directory, wall !== undefined) }

  return {
    /** The root as the programs see it, and so as their logs and SyncTeX name it. */
    root: seen.root,
    has: (name: string) => findProgram(name, folders) !== undefined,

    async run(name: string, args: readonly string[]) {
      const file = findProgram(name, folders)
      if (!file) throw new CompileFailure(FAILURES.noTool(name))
      const env = { ...shared, ...(name === "xelatex" && XETEX_SETTINGS) }
      if (!wall) return run({ file, args, cwd, env }, signal)
      return run({ file: wall.bwrap, args: [...wallArguments(wall, place), file, ...args], cwd, env }, signal)
    }
  }
}

/** A main file in a folder names others from there, as it does by hand, or from the project's root. */
function readingRules(directory: string, isWalled: boolean) {
  if (directory === ".") return { openin_any: "p" }
  const path = [".", posix.relative(`/${directory}`, "/"), ""].join(delimiter)
  // "p" refuses every "../", which only the sandbox can keep inside the project.
  return { openin_any: isWalled ? "r" : "p", TEXINPUTS: path, BIBINPUTS: path, BSTINPUTS: path }
}
