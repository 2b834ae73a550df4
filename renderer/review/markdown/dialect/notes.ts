// A footnote stays where it was written. Only its mark is raised, in the text and before the note itself.

import type { MarkedExtension } from "marked"

export const notes: MarkedExtension = {
  extensions: [
    {
      name: "noteMark",
      level: "inline",
      start: (source) => /\[\^/.exec(source)?.index,
      tokenizer(source) {
        // "[^0-9]" is a pattern, and no mark.
        const [raw, mark] = /^\[\^([\p{L}_-]*\d+)\]/u.exec(source) ?? []
        return raw ? { type: "noteMark", raw, mark } : undefined
      },
      renderer: ({ mark }) => `<sup>${mark}</sup>`
    }
  ]
}
