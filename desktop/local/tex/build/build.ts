import type { BuildFolder } from "#desktop/local/tex/build/folder.ts"
import type { Programs } from "#desktop/local/tex/system/programs.ts"

export interface Build {
  engine: string
  mainFile: string
  /** The encoding of the main file, in which TeX quotes it. */
  encoding: string
  folder: BuildFolder
  programs: Programs
  /** Appends to the job's log, after the log of the engine. */
  note: (text: string) => void
}

/** The main file without its extension. The engine's output files begin with it. */
export const stemOf = (mainFile: string) => mainFile.replace(/\.tex$/i, "")

/** The files that the engine has read in its last pass, as it names them. */
export async function recordedInputs({ folder, mainFile }: Build) {
  const record = `${stemOf(mainFile)}.fls`
  const text = (await folder.list()).includes(record) ? await folder.text(record) : ""
  return Array.from(text.matchAll(/^INPUT (.+?)\r?$/gm), ([, path = ""]) => path)
}

/** What TeX reads from the last pass. It can have commands that the document no longer defines. */
export const GENERATED = /\.(aux|bbl|ind|lof|lot|nav|out|toc)$/
