import type { MarkedExtension, Token, Tokens } from "marked"
import { isWebOrMailAddress } from "#common/network/web-address.ts"
import { escapeHtml } from "#common/text/html.ts"
import { createDialect, fenceLanguage } from "#renderer/content/markdown/dialect/dialect.ts"
import { blankFormulas } from "#renderer/content/markdown/dialect/formula.ts"
import { CELL_BAR } from "#renderer/content/markdown/dialect/math.ts"
import { CODE_CLASS, linkedFile } from "#renderer/content/markdown/html.ts"
import { type Conversion, toPlainTokens } from "#renderer/content/markdown/protocol.ts"
import { highlightWhole } from "#renderer/content/markdown/worker/highlight.ts"
import { checksum } from "#renderer/kit/checksum.ts"

interface Options {
  /** A draft has no colors in its code, and blanks in place of its formulas. */
  isDraft?: boolean
  /** A standalone text is complete without a script: it contains its formulas, checkboxes and the names of languages. */
  isStandalone?: boolean
  /** Called for each block of code, as a grammar takes seconds to load on a slow machine. */
  onProgress?: () => void
}

/** The HTML of code, formulas and checkboxes. It is made before the rest, because some libraries load on demand. */
const preparedHTML = new WeakMap<object, string>()

export async function convertMarkdown(text: string, options: Options = {}): Promise<Conversion> {
  const { isDraft = false, isStandalone = false, onProgress } = options
  const tokens = parser.lexer(text)
  const formulas: Record<string, string> = {}
  const allTokens: Token[] = []
  parser.walkTokens(tokens, (token) => void allTokens.push(token))
  for (const token of allTokens) {
    if (isTable(token)) alignNumericColumns(token)
    if (token.type === "code") {
      onProgress?.()
      const language = fenceLanguage(token.lang) ?? "text"
      const languageAttribute = isStandalone ? ` data-language="${escapeHtml(language)}"` : ""
      preparedHTML.set(
        token,
        `<pre class="${CODE_CLASS}"${languageAttribute}>${await codeHTML(token.text, language, isDraft)}</pre>`
      )
    }
    if (token.type === "checkbox" && isStandalone) preparedHTML.set(token, token["checked"] ? "☑ " : "☐ ")
    if (token.type !== "inlineMath" && token.type !== "blockMath") continue
    if (isDraft) {
      preparedHTML.set(token, escapeHtml(blankFormulas(token.raw.trim())))
      continue
    }
    const { typesetFormula } = await import("#renderer/content/markdown/worker/formula.ts")
    const key = `${checksum(token.raw.trim())}`
    const formula = typesetFormula(token["tex"].replaceAll(CELL_BAR, "|"), token["display"])
    formulas[key] = formula
    preparedHTML.set(token, `<span data-formula="${key}">${isStandalone ? formula : ""}</span>`)
  }
  return { html: parser.parser(tokens).replaceAll(CELL_BAR, "|"), formulas }
}

const markedExtension: MarkedExtension = {
  extensions: [
    { name: "inlineMath", renderer: (token) => preparedHTML.get(token) },
    { name: "blockMath", renderer: (token) => `<div class="formula">${preparedHTML.get(token)}</div>` }
  ],
  renderer: {
    code: (token) => preparedHTML.get(token) ?? false,
    checkbox: (token) =>
      preparedHTML.get(token) ?? `<span class="${token.checked ? "task-done" : "task-open"}"></span>`,
    link({ href, tokens }) {
      return isWebOrMailAddress(href) || linkedFile(href) ? false : this.parser.parseInline(tokens)
    }
  }
}

const parser = createDialect(markedExtension)

async function codeHTML(code: string, language: string, isDraft: boolean) {
  const { stable } = await highlightWhole(code, isDraft ? "text" : language).catch((error: unknown) => {
    console.warn("Could not highlight code", error)
    return { stable: toPlainTokens(code) }
  })
  const spans = stable.map(([text, style]) =>
    style ? `<span style="${style}">${escapeHtml(text)}</span>` : escapeHtml(text)
  )
  return `<code class="language-${escapeHtml(language)}">${spans.join("")}</code>`
}

const isTable = (token: Token): token is Tokens.Table => token.type === "table"

/** Matches a number with its unit, significance stars and bracketed error, or a dash for a missing one. */
const numericText =
  /^[*$\s]*(?:[(<>≤≥≈~±+−¥€£-]*\s?\.?\d[\d\s.,%‰±()*†×^{}$eE+−\\-]*[a-zA-Z°℃]{0,3}\**|[—–/-]*|n\/?a)$/i

/** Aligns columns of figures to the right, unless the table sets an alignment. The first column names the rows. */
function alignNumericColumns({ header, rows }: Tokens.Table) {
  for (const [column, head] of header.entries()) {
    const cells = rows.flatMap((row) => row[column] ?? [])
    if (column === 0 || head.align || !cells.some(({ text }) => /\d/.test(text))) continue
    if (cells.every(({ text }) => numericText.test(text))) for (const cell of [head, ...cells]) cell.align = "right"
  }
}
