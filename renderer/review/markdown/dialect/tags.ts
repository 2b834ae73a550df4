// Tells HTML from prose in angle brackets: List<T>, cd <path>, a<b and c>d. Read as a tag, such text would vanish.

import type { MarkedExtension } from "marked"
import { drawingTags, htmlTags } from "#renderer/review/markdown/html.ts"

export const tags: MarkedExtension = {
  tokenizer: {
    html(source) {
      // A drawing is one block, whatever blank lines and indents it has.
      const drawing = /^ {0,3}<svg\s[^]*?(?:<\/svg>.*|$)/.exec(source)?.[0]
      if (drawing) return { type: "html", block: true, pre: false, raw: drawing, text: drawing }
      // "<p 值>" is a place to fill in, and no paragraph.
      const [, name, isPlace] = /^ {0,3}<\/?([^\s/>]+)(\s+\p{Script=Han})?/u.exec(source) ?? []
      return name && (name.startsWith("!--") || (!isPlace && isAllowed(name, ""))) ? false : undefined
    },
    tag(source) {
      const [, end, name] = /^<(\/?)([^\s<>/]+)/.exec(source) ?? []
      if (name?.startsWith("!--")) return false
      // First the name: in a list of "p<0.05" the search for a ">" would run to the end from each of them.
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
