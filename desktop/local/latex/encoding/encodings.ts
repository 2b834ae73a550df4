// Decides in which encoding each text of a project is written, for TeX and for a download. The database has all texts in
// UTF-8.

import { LATEX_ENGINES, type LatexEngine } from "#common/latex/engine.ts"
import { hasCharacter, isLackingCharacter, withoutComment } from "#common/latex/source-encoding.ts"
import { textual } from "#desktop/cloud/import/latex/source/dependencies.ts"
import { declaredEncodings, type Step, stepsOf } from "#desktop/local/latex/encoding/declarations.ts"
import { type Expectation, isUtf16, readNewFile } from "#desktop/local/latex/encoding/source-text.ts"
import type { Files, ProjectFile } from "#desktop/local/latex/files/files.ts"
import type { Texts } from "#desktop/local/latex/shared-text/texts.ts"

/** Sources without references to others. */
const SOURCE = /\.(bib|bst|bbl)$/i

interface Document {
  id: string
  engine: LatexEngine
  mainFile: string
}

export interface WrittenText {
  file: ProjectFile
  encoding: string
}

export function createEncodings(files: Files, texts: Texts) {
  const examinedProjects = new Set<string>()
  const sources = new Map<string, { revision: string; steps: readonly Step[] }>()

  /** Reads a source again only if it has changed, because this runs after every pause in typing. */
  function stepsIn({ id, version, path }: ProjectFile) {
    if (!textual(path)) return []
    const revision = `${version} ${path}`
    const known = sources.get(id)
    if (known?.revision === revision) return known.steps
    const steps = stepsOf({ path, text: texts.read(id) })
    sources.set(id, { revision, steps })
    return steps
  }

  /** Earlier versions kept sources in old encodings as assets, which nobody could edit. */
  function recognizeAssets(document: Document) {
    const assets = files
      .list(document.id)
      .filter(({ kind, path }) => kind === "asset" && (textual(path) || SOURCE.test(path)))
    for (const asset of assets) {
      const expected = () => expectationFor(document, asset.path)
      const file = readNewFile({ path: asset.path, content: files.bytes(asset) }, expected)
      if (file.encoding) files.becomeText(asset, file)
    }
  }

  function readDeclarations(document: Document) {
    const { id, engine, mainFile } = document
    if (!examinedProjects.has(id)) {
      examinedProjects.add(id)
      recognizeAssets(document)
    }
    const written = files.list(id).filter(({ kind }) => kind === "text")
    const steps = new Map(written.map((file) => [file.path, stepsIn(file)]))
    const stepsAt = (path: string) => steps.get(path)
    const isXeTeX = LATEX_ENGINES[engine].program === "xelatex"
    const declared = declaredEncodings(mainFile, stepsAt, false)
    const expected = isXeTeX ? declaredEncodings(mainFile, stepsAt, true) : declared

    /** The encoding in which the file has come. If it was the declared one, it follows a new declaration. */
    function ownEncoding({ path, encoding, isAsDeclared }: ProjectFile) {
      const isIgnored = isXeTeX && encoding === "utf-8"
      const follows = encoding && isAsDeclared && declared.has(path) && !isIgnored
      return follows ? (declared.get(path) ?? "utf-8") : encoding
    }

    const known = written.filter((file) => {
      const own = ownEncoding(file)
      return textual(file.path) && own && !isUtf16(own)
    })
    const read = known.filter(({ path }) => expected.has(path))
    const longestFirst = (read.length > 0 ? read : known).toSorted((one, other) => other.size - one.size)
    const used = longestFirst.flatMap((file) => ownEncoding(file) ?? [])
    const readings = new Set([...expected].flatMap(([path, encoding]) => (encoding && textual(path) ? encoding : [])))
    return {
      written,
      declared,
      expected,
      ownEncoding,
      /** LaTeX reads UTF-8 without a declaration. */
      usual: used.includes("utf-8") ? "utf-8" : used[0],
      // A class can declare several encodings, and choose one by its options. Then the other files show which.
      isTrusted:
        readings.size === 1 ||
        read.length === 0 ||
        read.some((file) => ownEncoding(file) === (expected.get(file.path) ?? "utf-8")),
      /** XeTeX expects UTF-8 unless a source names another encoding. */
      isReadAsUtf8: isXeTeX && ![...steps.values()].flat().some((step) => "encoding" in step && step.reader === "XeTeX")
    }
  }

  /** All texts of a project, with the encodings in which they are written. */
  function list(document: Document, declarations = readDeclarations(document)): WrittenText[] {
    const { written, expected, ownEncoding, usual, isTrusted } = declarations
    return written.map((file) => {
      const own = ownEncoding(file)
      const reading = isTrusted ? expected.get(file.path) : undefined
      // LaTeX can read nothing else as UTF-8, nor UTF-8 as anything else, so the first edit converts such a file.
      const isConverted = file.version > 1 && reading !== undefined && [own, reading].includes("utf-8")
      const declaration = isTrusted ? expected.get(document.mainFile) : undefined
      return { file, encoding: (isConverted ? reading : own) ?? reading ?? declaration ?? usual ?? "utf-8" }
    })
  }

  /** What is known of the encoding of a file that is added. */
  function expectationFor(document: Document, path: string): Expectation {
    const { declared, usual } = readDeclarations(document)
    return { declared: declared.get(path) ?? declared.get(document.mainFile), usual }
  }

  return {
    list: (document: Document) => list(document),
    expectationFor,

    /** Like `list`, for the copies that TeX reads. */
    listForTeX(document: Document) {
      const declarations = readDeclarations(document)
      const { written, expected, isReadAsUtf8 } = declarations
      const readableEncoding = (file: ProjectFile) => {
        const own = declarations.ownEncoding(file)
        return isUtf16(own) ? null : own
      }
      if (!isReadAsUtf8) return list(document, { ...declarations, ownEncoding: readableEncoding })
      // Biber reads bibliographies in their declared encoding, whatever the engine.
      return written.map((file): WrittenText => ({ file, encoding: expected.get(file.path) ?? "utf-8" }))
    }
  }
}

/** The first character of each line that LaTeX can't read in this encoding. */
export function lackingCharacters(text: string, encoding: string) {
  return text.split("\n").flatMap((line, index) => {
    const character = Array.from(withoutComment(line)).find((each) => isLackingCharacter(encoding, each))
    return character === undefined ? [] : [{ line: index + 1, character }]
  })
}

/** LaTeX would print other characters in their place, or stop with errors that nobody understands. */
export const withoutLackingCharacters = (text: string, encoding: string) =>
  text.replace(/[^\0-\x7F]/gu, (character) => (hasCharacter(encoding, character) ? character : ""))
