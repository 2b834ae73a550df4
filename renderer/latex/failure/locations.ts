import type { LatexFile } from "#common/latex/records.ts"
import { isLineNumber, type LatexCompileError } from "#renderer/latex/compile/job.ts"

const SOURCE_FILE = /\.(tex|bib|sty|cls|ltx)$/i

export type ProjectFiles = readonly Pick<LatexFile, "path" | "directory">[]

/** Returns the errors that the editor can show: the first one of each line, in the project's own sources only. */
export function latexCompileLocations(errors: readonly LatexCompileError[], files: ProjectFiles) {
  const sources = new Set(
    files.filter((file) => !file.directory && SOURCE_FILE.test(file.path)).map(({ path }) => path)
  )
  const locations = new Map<string, LatexCompileError>()
  for (const { file: given, line, message } of errors) {
    const file = given.replaceAll("\\", "/").replace(/^(\.\/)+/, "")
    const place = `${file}:${line}`
    if (isLineNumber(line) && sources.has(file) && !locations.has(place)) locations.set(place, { file, line, message })
  }
  return [...locations.values()]
}
