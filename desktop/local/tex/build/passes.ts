// Runs the engine, BibTeX, Biber and MakeIndex until the auxiliary files stop changing. latexmk would do the same, but
// it passes file names to a shell.

import { readFile, writeFile } from "node:fs/promises"
import { join, posix } from "node:path"
import { secureControlFile } from "#desktop/local/tex/build/control-file.ts"
import type { BuildFolder } from "#desktop/local/tex/build/folder.ts"
import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import { bibtexErrors, type LoggedError, nameWithBlank, readLog, texErrors } from "#desktop/local/tex/log.ts"
import { inputWithPlaces } from "#desktop/local/tex/system/places.ts"
import type { Programs } from "#desktop/local/tex/system/programs.ts"
import type { Exit } from "#desktop/local/tex/system/run.ts"

export interface Build {
  engine: string
  mainFile: string
  folder: BuildFolder
  programs: Programs
  /** Appends to the job's log, after the log of the engine. */
  note: (text: string) => void
}

/** TeX or one of its tools reported errors in the document. */
export class DocumentFailure extends CompileFailure {
  readonly errors: readonly LoggedError[]

  constructor(program: string, errors: readonly LoggedError[]) {
    super(errors[0]?.message ?? FAILURES.stopped(program))
    this.errors = errors
  }
}

const MAX_PASSES = 5
const SWITCHES = ["-no-shell-escape", "-interaction=nonstopmode", "-file-line-error", "-synctex=1", "-recorder"]
/** Output that the next pass does not read. */
const RESULT = /\.(pdf|xdv|fls|log|blg|ilg|synctex\.gz)$/
const COMPLAINT = /^(?:ERROR - |xdvipdfmx:fatal: )(.+)$/gm
/** The only message of XeTeX's driver when it could not convert a PostScript picture. */
const UNCONVERTED = "pdf_link_obj(): passed invalid object"

/** The main file without its extension. The engine's output files begin with it. */
export const stemOf = (mainFile: string) => mainFile.replace(/\.tex$/i, "")

export async function runPasses(build: Build) {
  let previousDigest = await auxiliaryDigest(build)
  for (let pass = 1; pass <= MAX_PASSES; pass++) {
    const log = await runEngine(build)
    if (build.engine === "pdflatex") await refusePostScript(build, log)
    const runs = await toolRuns({ folder: build.folder, directory: posix.dirname(build.mainFile), log })
    for (const run of runs) await runTool(build, run)
    const digest = await auxiliaryDigest(build)
    if (digest === previousDigest) return
    previousDigest = digest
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
  // A pass without pages exits with 0 and writes no PDF, so an old one would be taken for its result.
  for (const ending of ["pdf", "xdv", "log", "synctex.gz"]) await folder.remove(`${stemOf(mainFile)}.${ending}`)
  const name = posix.basename(mainFile)
  const input = programs.isSandboxed ? `./${name}` : await inputWithPlaces(folder.home, `./${name}`)
  const args = [...SWITCHES, `-jobname=${stemOf(name)}`, input]
  const exit =
    engine === "xelatex" && !programs.isSandboxed ? await runXeTeX(build, args) : await programs.run(engine, args)
  const log = await engineLog(build)
  build.note(log ? exit.stderr : exit.stdout + exit.stderr)
  if (exit.code === 0) return log
  const errors = texErrors(log)
  const lacksConverter = errors.length === 0 && exit.stderr.includes(UNCONVERTED) && !programs.has("gs")
  if (lacksConverter && (await folder.list()).some((path) => /\.e?ps$/i.test(path)))
    throw new CompileFailure(FAILURES.noConverter)
  if (engine === "pdflatex") await refuseUnfoundPostScript(build, errors)
  throw failureOf(engine, exit, errors)
}

/**
 * XeTeX's driver puts the names of pictures into the command line of Ghostscript, between apostrophes. A name with an
 * apostrophe could add options that let a picture run commands, so without a sandbox the driver starts only when all
 * files are written, and converts no pictures if one has such a name.
 */
async function runXeTeX({ mainFile, folder, programs }: Build, args: readonly string[]): Promise<Exit> {
  const exit = await programs.run("xelatex", ["-no-pdf", ...args])
  const files = await folder.list()
  if (exit.code !== 0 || !files.includes(`${stemOf(mainFile)}.xdv`)) return exit

  const unsafePath = files.find((path) => path.includes("'"))
  const stem = `./${stemOf(posix.basename(mainFile))}`
  const converter = unsafePath === undefined ? [] : ["-D", ""]
  const driver = await programs.run("xdvipdfmx", ["-q", "-E", ...converter, "-o", `${stem}.pdf`, `${stem}.xdv`])
  if (unsafePath !== undefined && driver.stderr.includes("Image inclusion failed for"))
    throw new CompileFailure(FAILURES.pictureName(unsafePath))
  return { ...driver, stdout: exit.stdout + driver.stdout, stderr: exit.stderr + driver.stderr }
}

/** pdfLaTeX can't run its EPS converter here. It would draw an empty frame for the picture, without a warning. */
async function refusePostScript({ folder, mainFile }: Build, log: string) {
  if (log.includes("-eps-converted-to.pdf")) return
  const picture = /^INPUT (?:\.\/)?(.+\.eps)\r?$/im.exec(await folder.text(`${stemOf(mainFile)}.fls`))?.[1]
  if (picture) throw new CompileFailure(FAILURES.postScript(picture))
}

/** pdfLaTeX doesn't find an EPS picture if the document leaves out the extension. */
async function refuseUnfoundPostScript({ folder }: Build, errors: readonly LoggedError[]) {
  const names = errors.flatMap(({ message }) => /^LaTeX Error: File `(.+)' not found/.exec(message)?.[1] ?? [])
  const picture = (await folder.list()).find((path) => names.some((name) => `/${path}`.endsWith(`/${name}.eps`)))
  if (picture) throw new CompileFailure(FAILURES.postScript(picture))
}

async function runTool(build: Build, { program, argument, options = [], output, inputDigest }: ToolRun) {
  const { folder, programs, note } = build
  if (inputDigest === folder.made.get(output)) return
  // BibTeX fails for a document without citations.
  if (inputDigest === undefined) {
    folder.made.delete(output)
    return folder.remove(output)
  }
  if (!programs.has(program) && folder.isSource(output)) return note(`没有找到 ${program}，沿用项目中的 ${output}。`)

  const exit =
    program === "biber" ? await runBiber(build, argument) : await programs.run(program, [argument, ...options])
  note(`$ ${program} ${argument}\n${exit.stdout}${exit.stderr}`)
  const name = exit.code !== 0 && nameWithBlank(exit.stdout)
  if (name) throw new CompileFailure(FAILURES.nameWithBlank(name))
  if (exit.code !== 0) throw failureOf(program, exit, bibtexErrors(exit.stdout))
  folder.made.set(output, inputDigest)
}

async function runBiber({ mainFile, folder, programs }: Build, argument: string) {
  // The project could have a configuration file, whose commands Biber would run too.
  const run = () => programs.run("biber", ["--noconf", argument])
  if (programs.isSandboxed) return run()
  const path = join(folder.root, posix.dirname(mainFile), argument)
  const original = await readFile(path)
  await writeFile(path, secureControlFile(original))
  try {
    return await run()
  } finally {
    // The next pass writes the original again, which would count as a change.
    await writeFile(path, original)
  }
}

function failureOf(program: string, { stdout, stderr }: Exit, errors: readonly LoggedError[]) {
  const isFull = [stderr, ...errors.map(({ message }) => message)].some((text) => text.includes("No space left"))
  if (isFull) return new CompileFailure(FAILURES.diskFull)
  const complaints = [...`${stdout}\n${stderr}`.matchAll(COMPLAINT)].map(([, message = ""]) => ({ message }))
  return new DocumentFailure(program, [...errors, ...complaints])
}

interface ToolRun {
  program: "bibtex" | "biber" | "makeindex"
  /**
   * Relative to the working directory. The document chooses the name, so "./" keeps it from being read as an option.
   */
  argument: string
  options?: readonly string[]
  output: string
  /** The tool runs again only if this changes. Undefined if the document cites nothing. */
  inputDigest: string | undefined
}

interface Pass {
  folder: BuildFolder
  directory: string
  log: string
}

const BIBTEX_LINE = /^\\(?:citation|bibdata|bibstyle)\{.*$/gm
const INCLUDED = /^\\@input\{(.+)\}\r?$/gm
/** The extensions of a glossary: of the sorted one, and of its entries in the order of the text. */
const GLOSSARY = /^\\@newglossary\{.*\}\{\w+\}\{(\w+)\}\{(\w+)\}/gm
/** The extensions of sorted lists. An imported project can have them from an earlier compile. */
const SORTED = /\.(ind|acr|[a-z]ls)$/

async function toolRuns(pass: Pass) {
  const { folder, directory } = pass
  const files = await folder.list()
  const databases = files.filter((path) => /\.(bib|bst)$/i.test(path))
  const hasDatabase = databases.some((path) => /\.bib$/i.test(path) && folder.isSource(path))
  // TeX puts quotes around a name with a blank in it.
  const log = pass.log.replaceAll('"', "")
  const runs: ToolRun[] = []

  for (const path of files) {
    const [, stem] = /^(.+)\.aux$/.exec(path) ?? []
    if (stem === undefined) continue
    const name = posix.relative(`/${directory}`, `/${stem}`)

    // Chapters have .aux files too. The log shows which .bbl files the document reads or misses.
    const bibliography = { argument: `./${name}`, output: `${stem}.bbl` }
    if (![" ", "(", "/"].some((before) => log.includes(`${before}${name}.bbl`))) continue
    // Sources from preprint servers have a finished .bbl file, but no .bib file to make it from.
    if (folder.isSource(bibliography.output) && !hasDatabase) continue
    const requests = (await textWithIncluded(path, files, pass)).match(BIBTEX_LINE)?.join("\n") ?? ""
    if (requests.includes("\\bibdata")) {
      const inputDigest = requests.includes("\\citation") ? await folder.digest(databases, requests) : undefined
      runs.push({ program: "bibtex", ...bibliography, inputDigest })
    } else if (files.includes(`${stem}.bcf`))
      runs.push({
        program: "biber",
        argument: `./${name}.bcf`,
        output: bibliography.output,
        inputDigest: await folder.digest([`${stem}.bcf`, ...databases])
      })
  }
  return [...runs, ...(await indexRuns(pass, files))]
}

/** MakeIndex sorts indexes, lists of symbols, and glossaries. */
async function indexRuns({ folder, directory }: Pass, files: readonly string[]) {
  const lists = new Map<string, { output: string; style?: string }>()
  const nameOf = (path: string) => `./${posix.relative(`/${directory}`, `/${path}`)}`
  for (const path of files) {
    if (path.endsWith(".idx")) lists.set(path, { output: path.replace(/idx$/, "ind") })
    if (path.endsWith(".nlo")) lists.set(path, { output: path.replace(/nlo$/, "nls"), style: "nomencl.ist" })
  }
  // The glossaries package writes a style, and the names of its lists into the .aux file.
  for (const path of files) {
    const [, stem] = /^(.+)\.ist$/.exec(path) ?? []
    if (stem === undefined || !files.includes(`${stem}.aux`)) continue
    for (const [, sorted, entries] of (await folder.text(`${stem}.aux`)).matchAll(GLOSSARY))
      lists.set(`${stem}.${entries}`, { output: `${stem}.${sorted}`, style: nameOf(path) })
  }

  const runs: ToolRun[] = []
  for (const [path, { output, style }] of lists) {
    const isOverwriting = folder.isSource(output) && !SORTED.test(output)
    if (!files.includes(path) || folder.isSource(path) || isOverwriting) continue
    const options = style === undefined ? [] : ["-s", style, "-o", nameOf(output)]
    const inputDigest = await folder.digest([path])
    runs.push({ program: "makeindex", argument: nameOf(path), options, output, inputDigest })
  }
  return runs
}

/** The text of an .aux file and of those that it includes. `\include` can't be nested, so one level is enough. */
async function textWithIncluded(path: string, files: readonly string[], { folder, directory }: Pass) {
  const text = await folder.text(path)
  const paths = [...text.matchAll(INCLUDED)].map(([, name = ""]) => posix.join(directory, name.replaceAll('"', "")))
  const included = [...new Set(paths)].filter((other) => files.includes(other))
  return [text, ...(await Promise.all(included.map(folder.text)))].join("\n")
}
