// Runs what the last pass of the engine has asked for: BibTeX, Biber, MakeIndex, and Ghostscript for pictures.

import { readFile, writeFile } from "node:fs/promises"
import { join, posix } from "node:path"
import type { Build } from "#desktop/local/tex/build/build.ts"
import { secureControlFile } from "#desktop/local/tex/build/control-file.ts"
import type { BuildFolder } from "#desktop/local/tex/build/folder.ts"
import { DocumentFailure, exitFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import { bibtexErrors, type LoggedError, nameWithBlank } from "#desktop/local/tex/log.ts"

interface ToolRun {
  program: string
  /** File names begin with "./", because the document chooses them, and one could be read as an option. */
  args: readonly string[]
  output: string
  /** The tool runs again only if this changes. Undefined if the document cites nothing. */
  inputDigest: string | undefined
}

interface Pass {
  folder: BuildFolder
  directory: string
  log: string
}

/** Returns the errors that the tools have found. They report them only once, so they are kept with the output. */
export async function runTools(build: Build, log: string): Promise<readonly LoggedError[]> {
  const { folder, programs } = build
  const pass = { folder, directory: posix.dirname(build.mainFile), log }
  const files = await folder.list()
  const runs = [...(await bibliographyRuns(pass, files)), ...(await indexRuns(pass, files))]
  await removeUnwanted(folder, runs)
  if (programs.ghostscript) runs.push(...(await pictureRuns(pass, files, programs.ghostscript)))
  const errors: LoggedError[] = []
  for (const run of runs) errors.push(...(await runTool(build, run)))
  return errors
}

/** A bibliography that is no longer asked for can contain commands of a package that the document no longer loads. */
async function removeUnwanted({ made, isSource, remove }: BuildFolder, runs: readonly ToolRun[]) {
  const wanted = new Set(runs.map(({ output }) => output))
  for (const path of made.keys()) {
    if (wanted.has(path) || isSource(path) || path.endsWith(".pdf")) continue
    made.delete(path)
    await remove(path)
  }
}

async function runTool(build: Build, run: ToolRun): Promise<readonly LoggedError[]> {
  const { program, args, output, inputDigest } = run
  const { folder, programs, note } = build
  const known = folder.made.get(output)
  if (inputDigest !== undefined && inputDigest === known?.inputDigest) return known.errors
  folder.made.delete(output)
  // BibTeX fails for a document without citations.
  if (inputDigest === undefined) {
    await folder.remove(output)
    return []
  }
  if (!programs.has(program)) {
    if (!folder.isSource(output)) return [{ message: FAILURES.noTool(program) }]
    note(`没有找到 ${program}，沿用项目中的 ${output}。`)
    return []
  }

  try {
    const errors = await reportedErrors(build, run)
    // TeX would print half a picture, and not ask for it again.
    if (program === programs.ghostscript && errors.length > 0) await folder.remove(output)
    folder.made.set(output, { inputDigest, errors })
    return errors
  } catch (error) {
    if (error instanceof DocumentFailure) {
      note(`$ ${program} ${args.join(" ")}\n${error.message}`)
      return error.errors
    }
    // The tool was stopped while it wrote.
    await folder.remove(output)
    throw error
  }
}

async function reportedErrors(build: Build, { program, args }: ToolRun): Promise<LoggedError[]> {
  const exit = program === "biber" ? await runBiber(build, args) : await build.programs.run(program, args)
  build.note(`$ ${program} ${args.join(" ")}\n${exit.stdout}${exit.stderr}`)
  if (exit.code === 0) return []
  const name = nameWithBlank(exit.stdout)
  if (name) return [{ message: FAILURES.nameWithBlank(name) }]
  const failure = exitFailure(program, exit, bibtexErrors(exit.stdout))
  if (!(failure instanceof DocumentFailure)) throw failure
  return failure.errors.length > 0 ? [...failure.errors] : [{ message: failure.message }]
}

async function runBiber({ mainFile, folder, programs }: Build, [controlFile = ""]: readonly string[]) {
  // The project could have a configuration file, whose commands Biber would run too.
  const run = () => programs.run("biber", ["--noconf", controlFile])
  if (programs.isSandboxed) return run()
  const directory = posix.dirname(mainFile)
  const path = join(folder.root, directory, controlFile)
  const original = await readFile(path)
  await writeFile(path, secureControlFile(original, { root: folder.root, directory }))
  try {
    return await run()
  } finally {
    // The next pass writes the original again, which would count as a change.
    await writeFile(path, original)
  }
}

const BIBTEX_LINE = /^\\(?:citation|bibdata|bibstyle|@input)\{.*$/gm
const INCLUDED = /^\\@input\{(.+)\}\r?$/gm

async function bibliographyRuns(pass: Pass, files: readonly string[]) {
  const { folder, directory } = pass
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
    const output = `${stem}.bbl`
    if (![" ", "(", "/"].some((before) => log.includes(`${before}${name}.bbl`))) continue
    // Sources from preprint servers have a finished .bbl file, but no .bib file to make it from.
    if (folder.isSource(output) && !hasDatabase) continue
    const requests = (await textWithIncluded(path, files, pass)).match(BIBTEX_LINE)?.join("\n") ?? ""
    if (requests.includes("\\bibdata")) {
      const inputDigest = requests.includes("\\citation") ? await folder.digest(databases, requests) : undefined
      runs.push({ program: "bibtex", args: [`./${name}`], output, inputDigest })
    } else if (files.includes(`${stem}.bcf`)) {
      const inputDigest = await folder.digest([`${stem}.bcf`, ...databases])
      runs.push({ program: "biber", args: [`./${name}.bcf`], output, inputDigest })
    }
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

/** The extensions of a glossary: of the sorted one, and of its entries in the order of the text. */
const GLOSSARY = /^\\@newglossary\{.*\}\{\w+\}\{(\w+)\}\{(\w+)\}/gm
/** The extensions of sorted lists. An imported project can have them from an earlier compile. */
const SORTED = /\.(ind|acr|[a-z]ls)$/
/** How packages ask for an index with options, as a command or as advice to the user. */
const INDEX_REQUEST = /(?:^runsystem\(|`)makeindex (-.+) "?([^"\s]+)\.idx"?['")]/gm
/** The options that change only how the index is sorted and printed. */
const INDEX_OPTIONS = /^(?: ?-[cglr]+| ?-s ?[^\s-]\S*)+$/

/** MakeIndex sorts indexes, lists of symbols, and glossaries. */
async function indexRuns({ folder, directory, log }: Pass, files: readonly string[]) {
  const lists = new Map<string, { output: string; options: readonly string[] }>()
  const nameOf = (path: string) => `./${posix.relative(`/${directory}`, `/${path}`)}`
  const withStyle = (style: string, output: string) => ({ output, options: ["-s", style, "-o", nameOf(output)] })
  const requested = new Map(Array.from(log.matchAll(INDEX_REQUEST), ([, options = "", name]) => [`./${name}`, options]))

  for (const path of files) {
    const options = requested.get(nameOf(path).replace(/\.idx$/, "")) ?? ""
    if (path.endsWith(".idx"))
      lists.set(path, {
        output: path.replace(/idx$/, "ind"),
        options: INDEX_OPTIONS.test(options) ? options.trim().split(/\s+/) : []
      })
    if (path.endsWith(".nlo")) lists.set(path, withStyle("nomencl.ist", path.replace(/nlo$/, "nls")))
  }
  // The glossaries package writes a style, and the names of its lists into the .aux file.
  for (const path of files) {
    const [, stem] = /^(.+)\.ist$/.exec(path) ?? []
    if (stem === undefined || !files.includes(`${stem}.aux`)) continue
    for (const [, sorted, entries] of (await folder.text(`${stem}.aux`)).matchAll(GLOSSARY))
      lists.set(`${stem}.${entries}`, withStyle(nameOf(path), `${stem}.${sorted}`))
  }

  const runs: ToolRun[] = []
  const styles = files.filter((path) => path.endsWith(".ist"))
  for (const [path, { output, options }] of lists) {
    const isOverwriting = folder.isSource(output) && !SORTED.test(output)
    if (!files.includes(path) || folder.isSource(path) || isOverwriting) continue
    const inputDigest = await folder.digest([path, ...styles], options.join(" "))
    runs.push({ program: "makeindex", args: [nameOf(path), ...options], output, inputDigest })
  }
  return runs
}

/** How pdfLaTeX asks for an EPS picture as a PDF. It may run no commands itself. */
const PICTURE_REQUEST = /^runsystem\(r?epstopdf --outfile=(.+?\.pdf) (.+?\.eps)\)\.\.\.disabled/gim
/** Those that XeTeX's driver uses too. */
const PICTURE_OPTIONS =
  "-q -dSAFER -dNOPAUSE -dBATCH -dEPSCrop -sDEVICE=pdfwrite -dCompatibilityLevel=1.5 -dAutoRotatePages=/None"

async function pictureRuns({ folder, directory, log }: Pass, files: readonly string[], program: string) {
  const runs = new Map<string, ToolRun>()
  for (const [, output = "", picture = ""] of log.matchAll(PICTURE_REQUEST))
    // A main file in a folder can also name a picture relative to the project's root.
    for (const base of [directory, "."]) {
      const source = posix.join(base, picture)
      const target = posix.join(base, output)
      if (!files.includes(source) || folder.isSource(target) || target.startsWith("../")) continue
      const nameOf = (path: string) => `./${posix.relative(`/${directory}`, `/${path}`)}`
      // Ghostscript would put a page number in the place of "%d".
      const outputOption = `-sOutputFile=${nameOf(target).replaceAll("%", "%%")}`
      const args = [...PICTURE_OPTIONS.split(" "), outputOption, nameOf(source)]
      runs.set(target, { program, args, output: target, inputDigest: await folder.digest([source]) })
      break
    }
  return [...runs.values()]
}
