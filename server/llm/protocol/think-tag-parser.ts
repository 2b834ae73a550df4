// Separates the reasoning that some servers leave at the beginning of the text, between "<think>" and "</think>".

interface SeparatedText {
  readonly reasoning: string
  readonly text: string
}

const opening = "<think>"
const closing = "</think>"

/** Returns a function that takes the text of one answer piece by piece. The tags may be split between two pieces. */
export function makeThinkTagParser() {
  let state: "start" | "thought" | "gap" | "text" = "start"
  let buffered = ""

  return (piece: string, isLast: boolean): SeparatedText => {
    let reasoning = ""
    buffered += piece
    if (state === "start") {
      const trimmed = buffered.trimStart()
      if (!isLast && trimmed.length < opening.length && opening.startsWith(trimmed)) return { reasoning, text: "" }
      state = trimmed.startsWith(opening) ? "thought" : "text"
      if (state === "thought") buffered = trimmed.slice(opening.length)
    }
    if (state === "thought") {
      const end = buffered.indexOf(closing)
      const length = end >= 0 ? end : isLast ? buffered.length : buffered.length - partialTagLength(buffered)
      reasoning = buffered.slice(0, length)
      buffered = buffered.slice(length)
      if (end < 0) return { reasoning, text: "" }
      buffered = buffered.slice(closing.length)
      state = "gap"
    }
    if (state === "gap") {
      buffered = buffered.trimStart()
      if (buffered !== "") state = "text"
    }
    const text = buffered
    buffered = ""
    return { reasoning, text }
  }
}

/** Returns how many characters at the end of the text may be the beginning of the closing tag. */
function partialTagLength(text: string) {
  const lengths = Array.from(closing, (_, index) => closing.length - 1 - index)
  return lengths.find((length) => text.endsWith(closing.slice(0, length))) ?? 0
}
