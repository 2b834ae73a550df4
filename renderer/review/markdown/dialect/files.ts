// Links to files as models write them: [终稿](论文 终稿.docx) and [第二章](D:\论文\二.tex).

import { type MarkedExtension, Tokenizer, type Tokens } from "marked"
import { artifactKind } from "#renderer/review/artifact/kind.ts"
import { linkedFile } from "#renderer/review/markdown/html.ts"

export const files: MarkedExtension = {
  tokenizer: {
    link(source) {
      const link = Tokenizer.prototype.link.call(this, source)
      const [raw, label, address = ""] = LINK.exec(source) ?? []
      const hasDrive = DRIVE.test(address)
      if (!raw || (link && !hasDrive) || artifactKind(linkedFile(address.replace(DRIVE, "/")) ?? "") === undefined)
        return link && withRoot(link)
      // On Windows a "\" before a "_" or a "." belongs to the path; elsewhere it escapes them.
      const path = hasDrive ? address.replaceAll("\\", "\\\\") : address
      const encoded = Tokenizer.prototype.link.call(this, `${label}(<${path}>)`)
      return encoded && { ...withRoot(encoded), raw }
    }
  }
}

/** Windows calls the second copy of a file "论文 (1).docx". */
const LINK = /^(!?\[[^[\]\n]*\])\(((?:[^()<>\n]|\([^()<>\n]*\))+)\)/

/** Without a slash before it, the drive would pass for the scheme of an address. */
const withRoot = <Token extends Tokens.Link | Tokens.Image>(token: Token) => ({
  ...token,
  href: token.href.replace(DRIVE, "/")
})

const DRIVE = /^(?=[a-z]:[/\\])/i
