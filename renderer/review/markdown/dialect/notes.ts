// A footnote stays where it was written. Only its mark is raised, in the text and before the note itself.

import type { MarkedExtension } from "marked"

export const notes: MarkedExtension = {
  extensions: [
    {
      name: "noteMark",
      level: "inline",
      start: (source) => /\[\^/.exec(source)?.index,
      tokenizer(source, before) {
        // "[^0-9]" is a pattern, and no mark.
        const [raw, mark] = /^\[\^([\p{L}_-]*\d+)\]/u.exec(source) ?? []
        if (!raw) return undefined
        // At the start of a line, a colon only tells that the note itself follows.
        const isNote = /(?:^|\n)$/.test(before.at(-1)?.raw ?? "") && source.startsWith(":", raw.length)
        return { type: "noteMark", raw: isNote ? `${raw}:` : raw, mark }
      },
      renderer: ({ mark }) => `<sup>${mark}</sup>`
    }
  ]
}
