// The text of a reading as it grows: lines without needless blanks, up to a length.

export function createText(maxLength: number) {
  const lines: string[] = []
  let line = ""
  let length = 0

  return {
    room: () => Math.max(maxLength - length, 0),
    length: () => length,
    lines: () => lines,
    write(text: string) {
      const tidied = text.replace(/\s+/g, " ")
      const added = line === "" || line.endsWith(" ") ? tidied.trimStart() : tidied
      line += added
      length += added.length
    },
    closeBracket() {
      line = `${line.trimEnd()}]`
    },
    endCell() {
      if (line.trim()) line = `${line.trimEnd()} | `
    },
    endLine() {
      // The mark of a heading or an entry waits for its text.
      if (/^(#+|-) *$/.test(line)) return
      const finished = line.replace(/[\s|]+$/, "")
      if (finished) lines.push(finished)
      line = ""
    }
  }
}
