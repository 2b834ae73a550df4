// Follows the references in a LaTeX source to all files that are needed to compile it.

import { posix } from "node:path"
import { documentStem, isDocument, parentPaths } from "#common/latex/path.ts"
import { escapePattern } from "#common/text/escape-pattern.ts"
import {
  commands,
  INPUT,
  type ReferenceKind,
  TEX_DISTRIBUTION_FILE
} from "#desktop/cloud/import/latex/source/commands.ts"
import { guessEntryPoint } from "#desktop/cloud/import/latex/source/entry-point.ts"
import { findInstalled } from "#desktop/cloud/import/latex/source/installed.ts"
import {
  addTextMacros,
  argumentRows,
  expandMacros,
  fillParameters,
  inputFolders,
  macroInputs,
  macroPictures,
  optionalFiles,
  PARAMETER,
  possibleInputs,
  possiblePictures,
  type Reference,
  references,
  type SourceText,
  uncomment
} from "#desktop/cloud/import/latex/source/references.ts"
import type { UnmetReference } from "#desktop/cloud/import/latex/source/source.ts"

type Lookup<Answer> = (path: string) => Answer | Promise<Answer>

interface ProjectFiles {
  /** Returns the path of the project's file that has this path, or has it in other letter case. */
  find: Lookup<string | undefined>
  read: Lookup<string>
  /**
   * Pictures are searched here last, because a class that comes with TeX can set \graphicspath. All inputs are searched
   * in those of "texmf".
   */
  folders: readonly string[]
}

/**
 * A text to read, and the first folder in which TeX looks for its inputs: the document's own, or the one that an import
 * command sets.
 */
interface Visit {
  file: string
  directory: string
}

/** The extensions that TeX appends to a name, in the order in which it tries them. */
const EXTENSIONS: Record<ReferenceKind, readonly string[]> = {
  tex: ["", ".tex"],
  bib: [".bib"],
  cls: [".cls"],
  sty: [".sty"],
  bst: [".bst"],
  graphic: ["", ".pdf", ".png", ".jpg", ".jpeg", ".eps", ".bmp", ".PDF", ".PNG", ".JPG", ".JPEG", ".EPS"],
  file: [""]
}
const PACKAGE_FILE = /\.(cls|sty|def|clo|cfg|bbx|cbx|lbx)$/i
/** Paths that start at the root, a home folder, a drive or a variable, and commands to run. */
const NOT_RELATIVE = /^([/~$|]|[a-z]:)/i
const DOCUMENT_CLASS = /\\documentclass\b/
const SUBFILE_CLASS = /\\documentclass\s*\[[^\]]{0,500}\]\s*\{subfiles\}/

/** Returns whether a file can contain references to others. */
export const textual = (path: string) =>
  PACKAGE_FILE.test(path) || isDocument(path) || /\.(tikz|pgf|pdf_tex)$/i.test(path)

/**
 * Finds the files that the project's main file needs, and the .bbl files of all documents. What other documents lack,
 * such as the tests of a template, isn't reported, because the main file compiles without it.
 */
export async function projectDependencies(documents: readonly SourceText[], project: ProjectFiles) {
  const main = guessEntryPoint(documents)?.mainFile
  const { files, missing, outside, bbl } = await latexDependencies(main === undefined ? [] : [main], project)
  const others = mainCandidates(documents).filter((path) => !files.includes(path))
  const unused = await latexDependencies(others, project)
  return { missing, outside, bbl: [...bbl, ...unused.bbl] }
}

export async function latexDependencies(mains: readonly string[], { find, read, folders }: ProjectFiles) {
  const files = new Set(mains)
  const queue: Visit[] = mains.map((file) => ({ file, directory: folderOf(file) }))
  const graphicsDirs = new Set<string>()
  const inputDirs = new Set(folders.filter((folder) => /^texmf(\/|$)/.test(folder)))
  const macroPatterns = new Set<string>()
  const macros = new Map<string, ReadonlySet<string>>()
  const optionalNames = new Set<string>()
  const graphics: [Visit, Reference][] = []
  const possibleNames = new Map<string, string>()
  const rows: [arguments: readonly string[], directory: string][] = []
  const loaded: [Visit, Reference][] = []
  const loadedNames = new Set<string>()
  const unmet: UnmetReference[] = []
  const outside: UnmetReference[] = []

  async function resolveReference(visit: Visit, { command, target, base, ...row }: Reference) {
    const { file, directory } = visit
    const { kind, required, name = "*" } = commands[command] ?? INPUT
    // A chapter that can also be compiled alone refers to files relative to itself.
    const startFolders = new Set([base || directory, base, ...inputDirs, folderOf(file)])
    const paths = [...startFolders].flatMap((from) =>
      candidates(kind, name.split("*").join(target), from, [...graphicsDirs, ...folders])
    )
    const found = NOT_RELATIVE.test(target) ? undefined : await firstExisting(paths, find)
    // Missing files of a class or package are not reported: what it reads depends on its options, and mostly comes
    // with TeX.
    const isReported = !PACKAGE_FILE.test(file) && !row.isGuess
    if (!found) {
      const isOutside = NOT_RELATIVE.test(target) || leavesProject(posix.join(base || directory, target))
      if (isReported && isOutside) outside.push({ file, command, target })
      else if (isReported && required && !TEX_DISTRIBUTION_FILE.test(target)) unmet.push({ file, command, target })
      return
    }
    const written = paths.find((path) => path.toLowerCase() === found.toLowerCase()) ?? found
    if (isReported && folderOf(written) !== folderOf(found)) unmet.push({ file, command, target, inOtherCase: found })
    if (files.has(found)) return
    files.add(found)
    const inputFolder = command.startsWith("subfile") ? posix.dirname(found) : row.directory
    if (textual(found)) queue.push({ file: found, directory: inputFolder ?? directory })
  }

  /**
   * Returns whether a PDF is a compile output, which is so if its source is beside it. For images that a macro shows,
   * the document must also include that source.
   */
  function isCompiled(path: string, isShown: boolean) {
    const source = path.replace(/\.pdf$/i, ".tex")
    return source !== path && (isShown ? files.has(source) : find(source))
  }

  async function addPicture(name: string, directory: string, isShown: boolean) {
    const picture = await firstExisting(candidates("graphic", name, directory, [...graphicsDirs]), find)
    if (picture && !(await isCompiled(picture, isShown))) files.add(picture)
  }

  // The loop appends to the queue while it iterates.
  for (const visit of queue) {
    const text = uncomment(await read(visit.file))
    for (const folder of inputFolders(text)) inputDirs.add(posix.join(visit.directory, folder)).add(folder)
    for (const pattern of macroPictures(text)) macroPatterns.add(pattern)
    addTextMacros(macros, text)
    for (const name of optionalFiles({ path: visit.file, text })) optionalNames.add(stemOf(name))
    if (isDocument(visit.file)) {
      for (const name of possiblePictures(text)) possibleNames.set(name, visit.directory)
      for (const row of argumentRows(text)) rows.push([row, visit.directory])
    }
    for (const row of references({ path: visit.file, text }, macros)) {
      const { command, target } = row
      // Many documents name folders that exist only for their author. What counts is whether the images are found.
      if (command === "graphicspath") graphicsDirs.add(posix.join(visit.directory, target)).add(target)
      // Images are resolved at the end, because \graphicspath may be set in a file that is still in the queue.
      else if (commands[command]?.kind === "graphic") graphics.push([visit, row])
      else await resolveReference(visit, row)
    }
    for (const row of macroInputs(text)) loaded.push([visit, row])
    for (const name of possibleInputs(text)) loadedNames.add(name)
    // A class can load its modules before or after it is told their names, so this waits until all texts are read.
    if (visit !== queue.at(-1)) continue
    for (const [from, row] of loaded)
      for (const name of loadedNames) await resolveReference(from, { ...row, target: row.target.replace("*", name) })
  }
  for (const [visit, row] of graphics) await resolveReference(visit, row)
  const picturePatterns = new Set([...macroPatterns].flatMap((pattern) => expandMacros(pattern, macros)))
  for (const [name, directory] of possibleNames)
    for (const pattern of new Set(["#1", ...picturePatterns]))
      await addPicture(
        pattern.replace(PARAMETER, () => name),
        directory,
        picturePatterns.has(pattern)
      )
  for (const pattern of picturePatterns)
    for (const [row, directory] of rows)
      for (const name of fillParameters(pattern, row)) await addPicture(name, directory, true)

  const isNeeded = ({ target }: UnmetReference) => !optionalNames.has(stemOf(target))
  const missing = await withoutInstalled(unmet.filter(isNeeded))
  return { files: [...files].sort(), outside: outside.filter(isNeeded), ...(await withFallbacks(mains, missing, find)) }
}

export const foldersOf = (paths: Iterable<string>) => [...new Set([...paths].flatMap(parentPaths))]

/** Returns the project paths that a target can mean, in the order in which TeX tries them. */
function candidates(kind: ReferenceKind, target: string, base: string, graphicsDirs: readonly string[]) {
  const folders = kind === "graphic" ? [base, ...graphicsDirs] : [base]
  const paths = folders.map((folder) => posix.join(folder, target).normalize("NFC"))
  return paths
    .filter((path) => !leavesProject(path))
    .flatMap((path) =>
      path.toLowerCase().endsWith(`.${kind}`) ? [path] : EXTENSIONS[kind].map((extension) => path + extension)
    )
}

/** Returns the files with a \documentclass, or all .tex files if there is none. */
function mainCandidates(sources: readonly SourceText[]) {
  const texts = sources.filter(({ path }) => isDocument(path))
  const documents = texts.filter(({ text }) => DOCUMENT_CLASS.test(uncomment(text)))
  // Subfiles are left out: the document that includes them is read, and their references start at its folder.
  const mainDocuments = documents.filter(({ text }) => !SUBFILE_CLASS.test(uncomment(text)))
  return ([mainDocuments, documents].find((list) => list.length > 0) ?? texts).map(({ path }) => path)
}

/**
 * Returns the PDF files that were compiled from a document beside them, except those that a document shows as images.
 */
export function compiledOutputs(paths: readonly string[], sources: readonly SourceText[]) {
  const documents = new Set(sources.filter(({ text }) => DOCUMENT_CLASS.test(text)).map(({ path }) => path))
  const read = sources.map(({ path, text }) => ({ path, text: uncomment(text) }))
  const targets = read
    .flatMap((source) => references(source))
    .flatMap(({ command, target }) => (commands[command]?.kind === "graphic" ? target : []))
  const shown = new Set(targets.map(pictureName))
  const possibleNames = new Set(read.flatMap(({ text }) => [...possiblePictures(text)].map(pictureName)))
  const macros = new Map<string, ReadonlySet<string>>()
  for (const { text } of read) addTextMacros(macros, text)
  const patterns = read
    .flatMap(({ text }) => macroPictures(text))
    .flatMap((picture) => expandMacros(picture, macros))
    .map(namePattern)
  const isShown = (name: string) =>
    shown.has(name) ||
    patterns.some((pattern) => {
      const [, ...parameters] = pattern.exec(name) ?? []
      return parameters.length > 0 && parameters.every((parameter) => possibleNames.has(parameter))
    })
  return paths.filter((path) => {
    const stem = path.replace(/\.pdf$/i, "")
    return stem !== path && documents.has(`${stem}.tex`) && !isShown(posix.basename(stem))
  })
}

const pictureName = (target: string) => posix.basename(target).replace(/\.pdf$/i, "")

/** Matches the names that a pattern of `macroPictures` can mean, with a group for each parameter. */
const namePattern = (picture: string) =>
  new RegExp(`^${pictureName(picture).split(/#\d/).map(escapePattern).join("(.+)")}$`)

/** Accepts a .bbl file in place of a missing .bib file, since journals and arXiv provide only the .bbl. */
async function withFallbacks(mains: readonly string[], missing: UnmetReference[], find: ProjectFiles["find"]) {
  const isBibliography = ({ file, command }: UnmetReference) => command === "bibliography" && mains.includes(file)
  const bbl: string[] = []
  for (const main of new Set(missing.filter(isBibliography).map(({ file }) => file))) {
    const path = await find(`${documentStem(main)}.bbl`)
    if (path) bbl.push(path)
  }
  return { bbl, missing: bbl.length > 0 ? missing.filter((row) => !isBibliography(row)) : missing }
}

/** Leaves out what comes with TeX, such as the emblem of a university whose class is installed. */
async function withoutInstalled(missing: readonly UnmetReference[]) {
  if (missing.length === 0) return []
  const namesOf = ({ command, target }: UnmetReference) => candidates((commands[command] ?? INPUT).kind, target, "", [])
  const installed = await findInstalled(missing.flatMap(namesOf))
  return missing.filter((row) => !namesOf(row).some((name) => installed.some((path) => path.endsWith(`/${name}`))))
}

async function firstExisting(paths: readonly string[], find: ProjectFiles["find"]) {
  for (const path of paths) {
    const found = await find(path)
    if (found) return found
  }
  return undefined
}

/** Returns the folder of a file, or an empty text for the project's root. */
const folderOf = (path: string) => posix.dirname(path).replace(/^\.$/, "")

const leavesProject = (path: string) => path === ".." || path.startsWith("../")

const stemOf = (target: string) => target.replace(/\.\w+$/, "")
