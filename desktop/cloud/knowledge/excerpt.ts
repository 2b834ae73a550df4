interface ContentPage {
  content: string
  /** Lengths and offsets count UTF-16 code units. */
  total_chars: number
  truncated: boolean
  /** The offset of the next page. Absent at the end. */
  next_offset?: number
}

/** Returns as much of the text as fits into the budget after JSON encoding. */
export function contentPage(text: string, offset: number, budgetBytes: number): ContentPage {
  if (splitsCharacter(text, offset)) throw new Error("正文偏移落在字符中间，请使用回执 next_offset 续读")
  const fits = (count: number) => Buffer.byteLength(JSON.stringify(text.slice(offset, offset + count))) <= budgetBytes
  let low = 0
  let high = Math.max(0, Math.min(budgetBytes, text.length - offset))
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (fits(middle)) low = middle
    else high = middle - 1
  }
  // This never splits a character: in JSON, the first half of a surrogate pair is longer than the whole pair.
  const end = offset + low
  if (end === offset && offset < text.length) throw new Error("正文分页预算不足，未生成无法前进的续读偏移")
  const truncated = end < text.length
  return {
    content: text.slice(offset, end),
    total_chars: text.length,
    truncated,
    ...(truncated && { next_offset: end })
  }
}

/** Returns a page of each text. What short texts leave of the budget, the longer ones get. */
export function contentPages(texts: readonly string[], offset: number, budgetBytes: number) {
  const sizes = texts.map((text) => Buffer.byteLength(JSON.stringify(text.slice(offset)))).toSorted((a, b) => a - b)
  let left = budgetBytes
  let share = 0
  for (const [index, size] of sizes.entries()) {
    share = Math.floor(left / (sizes.length - index))
    if (size > share) break
    left -= size
  }
  return texts.map((text) => contentPage(text, offset, share))
}

const splitsCharacter = (text: string, at: number) =>
  /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(at - 1, at + 1))
