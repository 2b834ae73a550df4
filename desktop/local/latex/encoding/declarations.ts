// Finds the encoding in which LaTeX reads each file, from what the sources declare.

import { commands } from "#desktop/cloud/import/latex/source/commands.ts"
import { inputPaths, references, type SourceText, uncomment } from "#desktop/cloud/import/latex/source/references.ts"

/** XeTeX ignores the declarations of packages, and pdfTeX doesn't know those of XeTeX. Biber reads bibliographies. */
interface Declaration {
  encoding: string
  reader: "pdfTeX" | "XeTeX" | "Biber"
}

/** What matters in a source, in the order of its text. */
export type Step =
  | Declaration
  /** The paths that a command for an input can mean. */
  | { inputs: readonly string[] }

/** By the names that LaTeX's packages use, in lower case. */
const ENCODINGS: Record<string, string> = {
  utf8: "utf-8",
  utf8x: "utf-8",
  "utf-8": "utf-8",
  latin1: "iso-8859-1",
  latin2: "iso-8859-2",
  latin3: "iso-8859-3",
  latin4: "iso-8859-4",
  latin5: "iso-8859-9",
  latin7: "iso-8859-13",
  latin9: "iso-8859-15",
  latin10: "iso-8859-16",
  iso88595: "iso-8859-5",
  "iso-8859-7": "iso-8859-7",
  ansinew: "windows-1252",
  cp1250: "windows-1250",
  cp1251: "windows-1251",
  cp1252: "windows-1252",
  cp1257: "windows-1257",
  applemac: "macintosh",
  maccyr: "x-mac-cyrillic",
  "koi8-r": "koi8-r",
  "koi8-u": "koi8-u",
  cp866: "ibm866",
  gb: "gb18030",
  gb2312: "gb18030",
  gbk: "gb18030",
  gb18030: "gb18030",
  bg5: "big5",
  big5: "big5",
  sjis: "shift_jis",
  ks: "euc-kr",
  // Nothing here can decode these, so only their ASCII characters are safe.
  cp437: "us-ascii",
  cp437de: "us-ascii",
  cp850: "us-ascii",
  cp852: "us-ascii",
  cp858: "us-ascii",
  cp865: "us-ascii",
  decmulti: "us-ascii",
  macce: "us-ascii"
}

/** Further names that XeTeX has for them. As options of a package, some mean something else. */
const XETEX_ENCODINGS: Record<string, string> = {
  ...ENCODINGS,
  auto: "utf-8",
  bytes: "iso-8859-1",
  cp936: "gb18030",
  "iso-8859-1": "iso-8859-1",
  "windows-1252": "windows-1252"
}

const DECLARATION = new RegExp(
  [
    String.raw`\\(?:usepackage|RequirePackage|documentclass|LoadClass)\s*\[(?<names>[^\]]{0,2000})\]`,
    String.raw`\\(?:PassOptionsTo(?:Package|Class)|inputencoding|CJKenc)\s*\{(?<names>[^}]{0,500})\}`,
    String.raw`\\begin\s*\{CJK\*?\}\s*(?:\[[^\]]{0,100}\]\s*)?\{(?<names>[^}]{0,50})\}`,
    String.raw`\\XeTeX(?:input|default)encoding\s*=?\s*"?(?<names>[\w-]{1,50})`
  ].join("|"),
  "g"
)

/** An option of biblatex. */
const BIBLIOGRAPHY = /^bibencoding\s*=\s*\{?([\w-]+)/

export function stepsOf({ path, text }: SourceText): Step[] {
  const code = uncomment(text)
  const steps: Step[] = []
  let end = 0
  for (const { 0: command, groups, index } of code.matchAll(DECLARATION)) {
    const isForXeTeX = command.startsWith("\\XeTeX")
    const known = isForXeTeX ? XETEX_ENCODINGS : ENCODINGS
    const names = (groups?.["names"] ?? "").split(",").map((name) => name.trim().toLowerCase())
    const encoding = names.map((name) => known[name]).findLast(Boolean)
    const bibliography = names.map((name) => ENCODINGS[BIBLIOGRAPHY.exec(name)?.[1] ?? ""]).findLast(Boolean)
    if (!encoding && !bibliography) continue
    steps.push(...inputsIn(path, code.slice(end, index)))
    if (encoding) steps.push({ encoding, reader: isForXeTeX ? "XeTeX" : "pdfTeX" })
    if (bibliography) steps.push({ encoding: bibliography, reader: "Biber" })
    end = index
  }
  return [...steps, ...inputsIn(path, code.slice(end))]
}

function inputsIn(path: string, code: string): Step[] {
  return references({ path, text: code }).flatMap(({ command, target }) => {
    const kind = commands[command]?.kind ?? "tex"
    return kind === "graphic" ? [] : { inputs: inputPaths(path, target.normalize("NFC"), kind) }
  })
}

/**
 * Follows the inputs of the main file in the order in which LaTeX reads them. The result has each file that was found,
 * with undefined if the document declares no encoding.
 */
export function declaredEncodings(
  mainFile: string,
  stepsAt: (path: string) => readonly Step[] | undefined,
  isXeTeX: boolean
): ReadonlyMap<string, string | undefined> {
  // XeTeX reads UTF-8 by default, and so agrees with a package that declares it.
  const isObeyed = ({ encoding, reader }: Declaration) =>
    reader === (isXeTeX ? "XeTeX" : "pdfTeX") || (isXeTeX && encoding === "utf-8")
  const encodings = new Map<string, string | undefined>()
  let first: string | undefined
  let bibliography: string | undefined

  /** Returns the encoding after the file. */
  function read(path: string, before: string | undefined) {
    const steps = stepsAt(path)
    if (!steps || encodings.has(path)) return before
    encodings.set(path, /\.bib$/i.test(path) ? (bibliography ?? before) : before)
    let current = before
    let own: string | undefined
    for (const step of steps) {
      if ("inputs" in step) for (const input of step.inputs) current = read(input, current)
      else if (step.reader === "Biber") bibliography = step.encoding
      else if (isObeyed(step)) {
        current = step.encoding
        own ??= current
        first ??= current
      }
    }
    if (own) encodings.set(path, own)
    return current
  }

  read(mainFile, undefined)
  // A class is read before it declares the encoding of the document.
  return new Map(Array.from(encodings, ([path, encoding]) => [path, encoding ?? first]))
}
