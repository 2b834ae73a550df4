const SEPARATORS = [",", ";", "\t"] as const
type Separator = (typeof SEPARATORS)[number]

/** Picks the separator that splits the first row most. Excel writes semicolons where the decimal sign is a comma. */
export function separatorOf(text: string): Separator {
  const widths = SEPARATORS.map((separator) => delimitedRows(text, separator).next().value?.length ?? 0)
  return SEPARATORS[widths.indexOf(Math.max(...widths))]!
}

/** The rows of a CSV or TSV text. Quotes may hold separators, line breaks and doubled quotes. */
export function* delimitedRows(text: string, separator: Separator) {
  const cellEnd = new RegExp(`${separator}|\\r\\n?|\\n|$`, "g")
  for (let at = 0; at < text.length;) {
    const row: string[] = []
    for (let ending: string = separator; ending === separator;) {
      const close = text[at] === '"' ? closingQuote(text, at) : -1
      const quoted = close < 0 ? "" : text.slice(at + 1, close).replaceAll('""', '"')
      const from = close < 0 ? at : close + 1
      cellEnd.lastIndex = from
      const end = cellEnd.exec(text)
      row.push(quoted + text.slice(from, end?.index))
      ending = end?.[0] ?? ""
      at = (end?.index ?? text.length) + ending.length
    }
    yield row
  }
}

function closingQuote(text: string, opening: number) {
  let at = text.indexOf('"', opening + 1)
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2)
  return at
}
