// Decodes web pages and converts them to Markdown or plain text for the model.

import { isUtf8 } from "node:buffer"
import { TextDecoder } from "node:util"
import { runInNewContext } from "node:vm"
import { leafToLatex, MATH_PARTS, quoteFormula } from "#common/document/formula/math-ml.ts"
import { lower, raise } from "#common/document/raised.ts"
import { readableText } from "#server/runtime/file/encoding.ts"
import { addMarkdownRules } from "#server/tool/web/markdown-rules.ts"

/** Conversion blocks the whole server, and its time is quadratic in a page's depth or length. */
const conversionLimitMs = 1500

/** Uses the encoding that the header or the page declares. Many Chinese sites still use GBK. */
export function decodePage(body: Buffer, contentType: string) {
  // Converted sites often still declare their old encoding. Its bytes are hardly ever valid UTF-8 with Chinese letters.
  if (isUtf8(body) && /\p{Script=Han}/u.test(body.toString())) return readableText(body)
  const inHeader = /charset\s*=\s*["']?([\w-]+)/i.exec(contentType)
  const inPage = /<(?:meta|\?xml)\s[^>]*(?:charset|encoding)\s*=\s*["']?([\w-]+)/i.exec(
    body.toString("latin1", 0, 2048)
  )
  const [decoder] = [inHeader, inPage].flatMap((found) => decoderFor(found?.[1] ?? "") ?? [])
  return decoder === undefined ? readableText(body) : decoder.decode(body)
}

/** Ignores Latin-1 and UTF-8, which many servers declare for all files. The encoding is then guessed from the bytes. */
function decoderFor(label: string) {
  if (/^(iso-8859-1|us-ascii|utf-?8)$/i.test(label)) return undefined
  try {
    // Pages declared as GB2312 or GBK may contain characters that only their successor GB18030 has.
    return new TextDecoder(/^gb/i.test(label) ? "gb18030" : label)
  } catch {
    return undefined
  }
}

/** Returns plain text if the conversion takes too long. */
export async function convertHTMLToMarkdown(html: string) {
  const { default: Turndown } = await import("turndown")
  const style = {
    headingStyle: "atx",
    hr: "---",
    bulletListMarker: "-",
    codeBlockStyle: "fenced",
    emDelimiter: "*"
  } as const
  const converter = new Turndown(style).remove(["script", "style", "meta", "link"]).use(addMarkdownRules)
  try {
    return withTimeLimit(() => converter.turndown(html))
  } catch {
    return `(The page is too intricate for Markdown. This is its plain text.)\n\n${await extractTextFromHTML(html)}`
  }
}

const invisibleElements = new Set(["script", "style", "noscript", "iframe", "object", "embed", "annotation-xml"])
const blockElements =
  /^(h[1-6]|p|div|br|hr|li|ul|ol|dl|dt|dd|table|caption|tr|pre|blockquote|section|article|header|footer|main|nav|aside|figure|figcaption|form|option|title)$/
const marks: Partial<Record<string, (text: string) => string>> = { sup: raise, sub: lower }

export async function extractTextFromHTML(html: string) {
  const { Parser } = await import("htmlparser2")
  const pieces: string[] = []
  const open: { readonly name: string; readonly start: number; children: number }[] = []
  let unseenDepth = 0
  let formula: string | undefined
  let formulaEnd = 0
  const endLine = () => {
    if (pieces.length > 0 && !/\n[ \t]*$/.test(pieces.at(-1)!)) pieces.push("\n")
  }
  const parser = new Parser({
    onopentag(name, attributes) {
      // After a formula for screen readers comes the same one for everybody else.
      const isCopy = attributes["aria-hidden"] === "true" && pieces.length > 0 && formulaEnd === pieces.length
      const isOtherSource = name === "annotation" && attributes["encoding"] !== "application/x-tex"
      if (unseenDepth > 0 || invisibleElements.has(name) || isCopy || isOtherSource) unseenDepth++
      else if (blockElements.test(name)) endLine()
      open.push({ name, start: pieces.length, children: 0 })
    },
    onclosetag(name) {
      const { start = 0 } = open.pop() ?? {}
      const parent = open.at(-1)
      const write = marks[name] ?? MATH_PARTS[parent?.name ?? ""]?.[parent!.children++]
      if (unseenDepth > 0) return void unseenDepth--
      const takeText = () => pieces.splice(start).join("")
      if (write) pieces.push(write(takeText()))
      else if (name === "annotation") formula = takeText()
      else if (name === "math") {
        const text = takeText()
        pieces.push(quoteFormula(formula ?? text))
        formula = undefined
        formulaEnd = pieces.length
      } else if (/^t[dh]$/.test(name)) pieces.push("\t")
      else if (blockElements.test(name)) endLine()
    },
    ontext(piece) {
      const { name = "" } = open.at(-1) ?? {}
      const isBetweenCells = /^(table|thead|tbody|tfoot|tr)$/.test(name) && piece.trim() === ""
      if (unseenDepth > 0 || isBetweenCells) return
      pieces.push(/^m(i|n|o|text)$/.test(name) ? leafToLatex(name, piece) : piece)
    }
  })
  try {
    withTimeLimit(() => parser.end(html))
  } catch (cause) {
    throw new Error('The page is too intricate to get its text. Fetch it with the format "html".', { cause })
  }
  return pieces.join("").trim()
}

/** Throws when the time limit is reached. Only `vm` can stop synchronous code. */
const withTimeLimit = <A>(work: () => A): A => runInNewContext("work()", { work }, { timeout: conversionLimitMs })
