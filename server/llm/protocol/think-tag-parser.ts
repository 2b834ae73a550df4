// Separates the reasoning that some servers leave at the beginning of the text, between "<think>" and "</think>".

interface Words {
  readonly reasoning: string
  readonly text: string
}

const opening = "<think>"
const closing = "</think>"

/** Returns a function that takes the text of one answer piece by piece. The tags may be split between two pieces. */
export function makeThinkTagParser() {
  let place: "start" | "thought" | "gap" | "text" = "start"
  let held = ""

  return (piece: string, isLast: boolean): Words => {
    let reasoning = ""
    held += piece
    if (place === "start") {
      const begun = held.trimStart()
      if (!isLast && begun.length < opening.length && opening.startsWith(begun)) return { reasoning, text: "" }
      place = begun.startsWith(opening) ? "thought" : "text"
      if (place === "thought") held = begun.slice(opening.length)
    }
    if (place === "thought") {
      const end = held.indexOf(closing)
      const length = end >= 0 ? end : isLast ? held.length : held.length - openEnd(held)
      reasoning = held.slice(0, length)
      held = held.slice(length)
      if (end < 0) return { reasoning, text: "" }
      held = held.slice(closing.length)
      place = "gap"
    }
    if (place === "gap") {
      held = held.trimStart()
      if (held !== "") place = "text"
    }
    const text = held
    held = ""
    return { reasoning, text }
  }
}

/** Returns how many characters at the end of the text may be the beginning of the closing tag. */
function openEnd(text: string) {
  const lengths = Array.from(closing, (_, index) => closing.length - 1 - index)
  return lengths.find((length) => text.endsWith(closing.slice(0, length))) ?? 0
}
