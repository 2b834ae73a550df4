// Runs the engine and its tools until the document is settled. Not latexmk: it hands file names to a shell.

import { join, posix } from "node:path"
import type { BuildFolder } from "#desktop/local/tex/build/folder.ts"
import { type ToolRun, toolRuns } from "#desktop/local/tex/build/tools.ts"
import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import { bibtexErrors, type LoggedError, nameWithBlank, readLog, texErrors } from "#desktop/local/tex/log.ts"
import type { Programs } from "#desktop/local/tex/system/programs.ts"
import type { Exit } from "#desktop/local/tex/system/run.ts"

export interface Build {
  engine: string
  mainFile: string
  folder: BuildFolder
  programs: Programs
  /** What goes into the job's log after the engine's own. */
  note: (text: string) => void
}

/** A program has refused the document. */
export class DocumentFailure extends CompileFailure {
  readonly errors: readonly LoggedError[]

  constructor(program: string, errors: readonly LoggedError[]) {
    super(errors[0]?.message ?? FAILURES.stopped(program))
    this.errors = errors
  }
}

const MAX_PASSES = 5
const SWITCHES = ["-no-shell-escape", "-interaction=nonstopmode", "-file-line-error", "-synctex=1", "-recorder"]
/** Written by a pass, but not read by the next. */
const RESULT = /\.(pdf|xdv|fls|log|blg|ilg|synctex\.gz)$/
const COMPLAINT = /^(?:ERROR - |xdvipdfmx:fatal: )(.+)$/gm
/** All that XeTeX's driver says of a PostScript picture that it could not convert. */
const UNCONVERTED = "pdf_link_obj(): passed invalid object"

/** The main file without its ending, which is how the engine names what it writes. */
export const stemOf = (mainFile: string) => mainFile.replace(/\.tex$/i, "")

export async function runPasses(build: Build) {
  let before = await auxiliaryDigest(build)
  for (let pass = 1; pass <= MAX_PASSES; pass++) {
    const log = await runEngine(build)
    if (build.engine === "pdflatex") await refusePostScript(build, log)
    const runs = await toolRuns({ folder: build.folder, directory: posix.dirname(build.mainFile), log })
    for (const run of runs) await runTool(build, run)
    const after = await auxiliaryDigest(build)
    if (after === before) return
    before = after
  }
  build.note(`编译 ${MAX_PASSES} 遍后辅助文件仍在变化，页码或交叉引用可能不准确。`)
}

export async function engineLog({ folder, mainFile }: Pick<Build, "folder" | "mainFile">) {
  const path = `${stemOf(mainFile)}.log`
  return (await folder.list()).includes(path) ? readLog(join(folder.root, path)) : ""
}

async function auxiliaryDigest({ folder }: Build) {
  const isAuxiliary = (path: string) => folder.made.has(path) || !(folder.isSource(path) || RESULT.test(path))
  return folder.digest((await folder.list()).filter(isAuxiliary))
}

async function runEngine(build: Build) {
  const { engine, mainFile, folder, programs } = build
  // A pass that writes no page leaves the old PDF, and succeeds.
  for (const ending of ["pdf", "log", "synctex.gz"]) await folder.remove(`${stemOf(mainFile)}.${ending}`)
  const name = posix.basename(mainFile)
  const exit = await programs.run(engine, [...SWITCHES, `-jobname=${stemOf(name)}`, `./${name}`])
  const log = await engineLog(build)
  build.note(log ? exit.stderr : exit.stdout + exit.stderr)
  if (exit.code === 0) return log
  const lacksConverter = exit.stderr.includes(UNCONVERTED) && !programs.has("gs")
  if (lacksConverter && (await folder.list()).some((path) => /\.e?ps$/i.test(path)))
    throw new CompileFailure(FAILURES.noConverter)
  throw failureOf(engine, exit, texErrors(log))
}

/** Unable to run its converter, pdfLaTeX draws an empty frame for an EPS picture, and does not even warn. */
async function refusePostScript({ folder, mainFile }: Build, log: string) {
  if (log.includes("-eps-converted-to.pdf")) return
  const picture = /^INPUT (?:\.\/)?(.+\.eps)\r?$/im.exec(await folder.text(`${stemOf(mainFile)}.fls`))?.[1]
  if (picture) throw new CompileFailure(FAILURES.postScript(picture))
}

async function runTool({ folder, programs, note }: Build, { program, argument, output, inputDigest }: ToolRun) {
  if (inputDigest === folder.made.get(output)) return
  // BibTeX takes a document that cites nothing yet for an error.
  if (inputDigest === undefined) {
    folder.made.delete(output)
    return folder.remove(output)
  }
  if (!programs.has(program) && folder.isSource(output)) return note(`没有找到 ${program}，沿用项目中的 ${output}。`)

  const exit = await programs.run(program, [argument])
  note(`$ ${program} ${argument}\n${exit.stdout}${exit.stderr}`)
  const name = exit.code !== 0 && nameWithBlank(exit.stdout)
  if (name) throw new CompileFailure(FAILURES.nameWithBlank(name))
  if (exit.code !== 0) throw failureOf(program, exit, bibtexErrors(exit.stdout))
  folder.made.set(output, inputDigest)
}

function failureOf(program: string, { stdout, stderr }: Exit, errors: readonly LoggedError[]) {
  const isFull = [stderr, ...errors.map(({ message }) => message)].some((text) => text.includes("No space left"))
  if (isFull) return new CompileFailure(FAILURES.diskFull)
  const complaints = [...`${stdout}\n${stderr}`.matchAll(COMPLAINT)].map(([, message = ""]) => ({ message }))
  return new DocumentFailure(program, [...errors, ...complaints])
}
