// Links to files as models write them: [终稿](论文 终稿.docx) and [第二章](D:\论文\二.tex).

import { type MarkedExtension, Tokenizer, type Tokens } from "marked"
import { artifactKind } from "#renderer/review/artifact/kind.ts"
import { linkedFile } from "#renderer/review/markdown/html.ts"

export const files: MarkedExtension = {
  tokenizer: {
    link(source) {
      const link = Tokenizer.prototype.link.call(this, source)
      if (link) return withRoot(link)
      const [raw, label, address = ""] = /^(!?\[[^\]\n]*\])\(([^()<>\n]+)\)/.exec(source) ?? []
      if (!raw || artifactKind(linkedFile(address.replace(DRIVE, "/")) ?? "") === undefined) return undefined
      const encoded = Tokenizer.prototype.link.call(this, `${label}(<${address}>)`)
      return encoded && { ...withRoot(encoded), raw }
    }
  }
}

/** Without a slash before it, the drive would pass for the scheme of an address. */
const withRoot = <Token extends Tokens.Link | Tokens.Image>(token: Token) => ({
  ...token,
  href: token.href.replace(DRIVE, "/")
})

const DRIVE = /^(?=[a-z]:[/\\])/i
