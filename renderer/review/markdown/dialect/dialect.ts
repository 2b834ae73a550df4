import { Lexer, Marked, type MarkedExtension, type Token, Tokenizer } from "marked"
import { chinese } from "#renderer/review/markdown/dialect/chinese.ts"
import { files } from "#renderer/review/markdown/dialect/files.ts"
import { math } from "#renderer/review/markdown/dialect/math.ts"
import { notes } from "#renderer/review/markdown/dialect/notes.ts"
import { tags } from "#renderer/review/markdown/dialect/tags.ts"
import { isLink } from "#renderer/review/markdown/html.ts"

const definitions: MarkedExtension = {
  tokenizer: {
    // "[1]: 周岚.空间依赖" is an entry of a bibliography. Read as a link definition, it would vanish.
    def(source) {
      const definition = Tokenizer.prototype.def.call(this, source)
      return definition && isLink(definition.href) && !definition.tag.startsWith("^") ? definition : undefined
    }
  }
}

/** GitHub's markdown with formulas. Cutting and converting both read it, so they agree on where a block ends. */
export const createDialect = (...more: MarkedExtension[]) =>
  new Marked({ gfm: true, breaks: true }, math, chinese, notes, tags, definitions, files, ...more)

const { defaults } = createDialect()

/** The top-level tokens and where each begins. Inline content is not read. */
export function lexBlocks(text: string) {
  const tokens: Token[] = []
  const starts: number[] = []
  // The tokens' own `raw` does not always add up to the text, so the lexer is asked where it stands.
  const notePosition = (rest: string, list: Token[]) => {
    if (list === tokens) starts[tokens.length] = text.length - rest.length
    return undefined
  }
  const block = [notePosition, ...(defaults.extensions?.block ?? [])]
  const lexer = new Lexer({
    ...defaults,
    extensions: { renderers: {}, childTokens: {}, ...defaults.extensions, block }
  })
  lexer.blockTokens(text, tokens)
  return tokens.map((token, index) => ({ token, start: starts[index] ?? 0 }))
}

/** The first word of a fence's info string. */
export const fenceLanguage = (info: string | undefined) => info?.trim().split(/\s/)[0] || undefined
