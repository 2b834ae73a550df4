// Adds line breaks to JSON in long lines, because `read` and `grep` show only the beginning of a line.

import { MAX_LINE_LENGTH } from "#server/tool/read/line-window.ts"

/** Objects and lists up to this length stay on one line, so that a search finds whole records. */
const MAX_RECORD_LENGTH = 200
/** Limited, because the indentation of deeply nested lists would be longer than the text. */
const MAX_INDENTATION = 20

export const breakJsonLines = (text: string) =>
  text
    .split("\n")
    .map((line) => (line.length > MAX_LINE_LENGTH && isJson(line) ? breakLine(line) : line))
    .join("\n")

function isJson(line: string) {
  if (!/^\s*[[{]/.test(line)) return false
  try {
    JSON.parse(line)
    return true
  } catch {
    return false
  }
}

/** Only adds white space. Parsing the data and writing it again would change long numbers. */
function breakLine(json: string) {
  const breaks: { readonly at: number; readonly depth: number }[] = []
  const openBrackets: { readonly start: number; readonly breaksBefore: number }[] = []
  let isInText = false
  for (let at = 0; at < json.length; at++) {
    const character = json[at]
    if (character === '"') isInText = !isInText
    else if (isInText) at += character === "\\" ? 1 : 0
    else if (character === "[" || character === "{") {
      openBrackets.push({ start: at, breaksBefore: breaks.length })
      breaks.push({ at: at + 1, depth: openBrackets.length })
    } else if (character === ",") breaks.push({ at: at + 1, depth: openBrackets.length })
    else if (character === "]" || character === "}") {
      const { start, breaksBefore } = openBrackets.pop()!
      if (at - start < MAX_RECORD_LENGTH) breaks.length = breaksBefore
      else breaks.push({ at, depth: openBrackets.length })
    }
  }
  const indented = breaks.map(({ at, depth }, index) => {
    const indentation = "  ".repeat(Math.min(depth, MAX_INDENTATION))
    return `\n${indentation}${json.slice(at, breaks[index + 1]?.at).trim()}`
  })
  return json.slice(0, breaks[0]?.at) + indented.join("")
}
