import { escapeHtml } from "#common/text/html.ts"
import { blankFormulas } from "#renderer/content/markdown/dialect/formula.ts"
import {
  type Conversion,
  type HighlightToken,
  type ProjectedBlock,
  toPlainTokens
} from "#renderer/content/markdown/protocol.ts"

export interface RenderResult {
  text: string
  /** A block that looks the same as before is the same object. */
  blocks: readonly RenderedBlock[]
  /** The text is complete and converted, so the result can be shown again as it is. */
  isFinal?: boolean
}

export type RenderedBlock = ProseBlock | CodeBlock

/** Its `html` is sanitized. */
export interface ProseBlock extends Conversion {
  mode: "full" | "live"
  key: string
  raw: string
  /** Text that arrived after the conversion. */
  tail?: string
  /** Not converted: `html` is the text as it was written. */
  plain?: boolean
}

export interface CodeBlock {
  mode: "code"
  key: string
  raw: string
  language: string
  complete: boolean
  /** 0 until the worker has highlighted the code. */
  generation: number
  stable: readonly HighlightToken[]
  unstable: readonly HighlightToken[]
}

export const markdownBlockKey = (owner: string, index: number, { mode }: ProjectedBlock) => `${owner}:${index}:${mode}`

export const toPlainProse = (key: string, raw: string): ProseBlock => ({
  mode: "full",
  key,
  raw,
  plain: true,
  html: `<p data-slot="markdown-plain">${escapeHtml(raw.trimEnd())}</p>`,
  formulas: {}
})

/** For text that is about to be converted. The source of its formulas would appear only for a moment. */
export const toPendingProse = (key: string, raw: string): ProseBlock => ({
  ...toPlainProse(key, blankFormulas(raw)),
  raw
})

export const toPlainCode = (
  key: string,
  { raw, src, language = "text", complete = false }: ProjectedBlock
): CodeBlock => ({
  mode: "code",
  key,
  raw,
  language,
  complete,
  generation: 0,
  stable: [],
  unstable: toPlainTokens(src)
})
