import { Lexer, Marked, type MarkedExtension, type Token, Tokenizer, type Tokens } from "marked"
import { isWebOrMailAddress } from "#common/network/web-address.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { chinese } from "#renderer/content/markdown/dialect/chinese.ts"
import { math } from "#renderer/content/markdown/dialect/math.ts"
import { drawingTags, htmlTags, linkedFile } from "#renderer/content/markdown/html.ts"

/** GitHub's markdown with formulas. Cutting and converting a text both use it, so they agree on where a block ends. */
export const createDialect = (...more: MarkedExtension[]) =>
  new Marked({ gfm: true, breaks: true }, math, chinese, footnotes, tags, definitions, fileLinks, ...more)

/** Returns the top-level tokens and where each begins, without parsing inline content. */
export function lexBlocks(text: string) {
  const tokens: Token[] = []
  const starts: number[] = []
  // The tokens' `raw` doesn't always add up to the text, so their positions are taken from the lexer.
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

const definitions: MarkedExtension = {
  tokenizer: {
    // "[1]: 周岚.空间依赖" is an entry of a bibliography. Parsed as a link definition, it would not be shown.
    def(source) {
      const definition = Tokenizer.prototype.def.call(this, source)
      return definition && isWebOrMailAddress(definition.href) && !definition.tag.startsWith("^")
        ? definition
        : undefined
    }
  }
}

/** A footnote stays where it is written. Only its mark becomes a superscript, in the text and before the note. */
const footnotes: MarkedExtension = {
  extensions: [
    {
      name: "noteMark",
      level: "inline",
      start: (source) => /\[\^/.exec(source)?.index,
      tokenizer(source, before) {
        // "[^0-9]" is a regular expression, not a footnote.
        const [raw, mark] = /^\[\^([\p{L}_-]*\d+)\]/u.exec(source) ?? []
        if (!raw) return undefined
        // After a mark at the start of a line, the colon only introduces the note, and is left out.
        const isNote = /(?:^|\n)$/.test(before.at(-1)?.raw ?? "") && source.startsWith(":", raw.length)
        return { type: "noteMark", raw: isNote ? `${raw}:` : raw, mark }
      },
      renderer: ({ mark }) => `<sup>${mark}</sup>`
    }
  ]
}

/** Tells HTML from text such as List<T>, cd <path> or a<b and c>d, which would not be shown as a tag. */
const tags: MarkedExtension = {
  tokenizer: {
    html(source) {
      // An SVG is one block, even with blank lines and indents.
      const drawing = /^ {0,3}<svg\s[^]*?(?:<\/svg>.*|$)/.exec(source)?.[0]
      if (drawing) return { type: "html", block: true, pre: false, raw: drawing, text: drawing }
      // "<p 值>" is a placeholder in a text, not a paragraph.
      const [, name, isPlace] = /^ {0,3}<\/?([^\s/>]+)(\s+\p{Script=Han})?/u.exec(source) ?? []
      return name && (name.startsWith("!--") || (!isPlace && isAllowed(name, ""))) ? false : undefined
    },
    tag(source) {
      const [, end, name] = /^<(\/?)([^\s<>/]+)/.exec(source) ?? []
      if (name?.startsWith("!--")) return false
      // Checks the name first: in a list of "p<0.05", each search for a ">" would run to the end of the text.
      if (!name || !isAllowed(name, source)) return undefined
      const opening = /^[^>]*>/.exec(source)?.[0]
      const isWhole = end || /^(br|hr|img)$/i.test(name) || opening?.endsWith("/>") || source.includes(`</${name}>`)
      return opening && isWhole ? false : undefined
    }
  },
  renderer: {
    html: ({ text, block }) =>
      block
        ? text.replace(/<(?=\/?([a-z][\w:-]*))/gi, (mark, name: string) => (isAllowed(name, text) ? mark : "&lt;"))
        : text
  }
}

const isAllowed = (name: string, context: string) =>
  htmlTags.includes(name.toLowerCase()) || (drawingTags.includes(name.toLowerCase()) && /<\/svg>|<svg\s/.test(context))

/** Accepts links to files as models write them: [终稿](论文 终稿.docx) and [第二章](D:\论文\二.tex). */
const fileLinks: MarkedExtension = {
  tokenizer: {
    link(source) {
      const link = Tokenizer.prototype.link.call(this, source)
      const [raw, label, address = ""] = LINK.exec(source) ?? []
      const hasDrive = DRIVE.test(address)
      if (!raw || (link && !hasDrive) || artifactKind(linkedFile(address.replace(DRIVE, "/")) ?? "") === undefined)
        return link && withRoot(link)
      // In a Windows path, a "\" before "_" or "." separates folders; elsewhere it escapes them.
      const path = hasDrive ? address.replaceAll("\\", "\\\\") : address
      const encoded = Tokenizer.prototype.link.call(this, `${label}(<${path}>)`)
      return encoded && { ...withRoot(encoded), raw }
    }
  }
}

/** A path may contain parentheses: Windows names the second copy of a file "论文 (1).docx". */
const LINK = /^(!?\[[^[\]\n]*\])\(((?:[^()<>\n]|\([^()<>\n]*\))+)\)/

/** Without a slash before it, a Windows drive would be taken for the scheme of an address. */
const withRoot = <Token extends Tokens.Link | Tokens.Image>(token: Token) => ({
  ...token,
  href: token.href.replace(DRIVE, "/")
})

const DRIVE = /^(?=[a-z]:[/\\])/i

// At the end, as it uses all of the above.
const { defaults } = createDialect()
