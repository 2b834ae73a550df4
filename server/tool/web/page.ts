// What a model reads of a page from the web.

import { TextDecoder } from "node:util"
import { readableText } from "#server/runtime/encoding.ts"

/** In the encoding that the header or the page itself names: many Chinese sites still use GBK. */
export const decodePage = (body: Buffer, contentType: string) => {
  const declared = /<(?:meta|\?xml)\s[^>]*(?:charset|encoding)\s*=\s*["']?([\w-]+)/i
  const charset =
    /charset\s*=\s*["']?([\w-]+)/i.exec(contentType)?.[1] ?? declared.exec(body.toString("latin1", 0, 2048))?.[1]
  // Servers that know nothing of their files call all of them Latin-1.
  if (charset === undefined || /^(iso-8859-1|us-ascii)$/i.test(charset)) return readableText(body)
  try {
    return new TextDecoder(charset, { fatal: true }).decode(body)
  } catch {
    // The name is unknown, or wrong.
    return readableText(body)
  }
}

export const convertHTMLToMarkdown = async (html: string) => {
  const { default: Turndown } = await import("turndown")
  const style = {
    headingStyle: "atx",
    hr: "---",
    bulletListMarker: "-",
    codeBlockStyle: "fenced",
    emDelimiter: "*"
  } as const
  return new Turndown(style).remove(["script", "style", "meta", "link"]).turndown(html)
}

const unseen = new Set(["script", "style", "noscript", "iframe", "object", "embed"])

export const extractTextFromHTML = async (html: string) => {
  const { Parser } = await import("htmlparser2")
  let text = ""
  let unseenDepth = 0
  new Parser({
    onopentag: (name) => {
      if (unseenDepth > 0 || unseen.has(name)) unseenDepth++
    },
    onclosetag: () => {
      if (unseenDepth > 0) unseenDepth--
    },
    ontext: (piece) => {
      if (unseenDepth === 0) text += piece
    }
  }).end(html)
  return text.trim()
}
