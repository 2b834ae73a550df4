import { readFormula, unfinishedFormula } from "#renderer/content/markdown/dialect/formula.ts"

/** Completes or holds back what the end of a streamed text leaves open, so that it looks as it soon will. */
export function heal(text: string) {
  const fences = [...text.matchAll(/^[ \t>]*(?:(?:[-*+]|\d+[.)]) +)?(?:`{3,}[^`\n]*|~{3,}.*)$/gm)]
  const isInCode = fences.length % 2 === 1
  if (isInCode || /^ {0,3}<svg\s/.test(text)) return text
  const lastFence = fences.at(-1)
  const gap = text.lastIndexOf("\n\n")
  const start = Math.max(gap < 0 ? 0 : gap + 2, lastFence ? lastFence.index + lastFence[0].length : 0)
  // A lone "-" would turn the line above into a heading until the rest of its list item arrives.
  const paragraph = text.slice(start).replace(/(^|\n)[ \t]*(?:[-=*#]{1,2}|\d+\.)[ \t]*$/, "")
  return text.slice(0, start) + healTable(healInline(paragraph))
}

/** Matches what may begin or end an inline span, and line starts at which all open emphasis ends. */
const marks = /\\[^]?|\$|`+|\*+|_+|~~|!?\[|【(?=@)|<(?=\/?[a-z][^>\n]*$)|\n(?=[ \t>]*(?:[-*+] |\d+[.)] |#+ |\|))/g

function healInline(paragraph: string) {
  let open: string[] = []
  let healed = ""
  // Kept apart, as reading from the growing `healed` would copy it each time.
  let before = ""
  let rest = paragraph
  const show = (text: string) => {
    healed += text
    before = text.slice(-1) || before
  }
  for (let found = findMark(rest); found; found = findMark(rest)) {
    const mark = found[0]
    show(rest.slice(0, found.index))
    rest = rest.slice(found.index)
    if (mark === "\n") open = []
    const step = /^[*_~]/.test(mark) ? readDelimiter(mark, before, rest, open) : readSpan(mark, rest)
    show(step.shown)
    rest = step.rest
  }
  healed += rest
  return open.length > 0 ? healed.trimEnd() + open.toReversed().join("") : healed
}

function findMark(text: string) {
  marks.lastIndex = 0
  return marks.exec(text)
}

const heldBack = { shown: "", rest: "" }
const splitAt = (text: string, length: number) => ({ shown: text.slice(0, length), rest: text.slice(length) })

/** Opens or closes emphasis. `open` is the stack of its delimiters. */
function readDelimiter(run: string, before: string, text: string, open: string[]) {
  const after = text.charAt(run.length)
  const inWord = run.startsWith("_") ? /[\p{L}\d]/u.test(before) : run === "*" && /\w/.test(before) && /\w/.test(after)
  let remaining = run
  if (before.trim() && !(inWord && /[\p{L}\d]/u.test(after))) {
    for (let last = open.at(-1); last && remaining.startsWith(last); last = open.at(-1)) {
      remaining = remaining.slice(last.length)
      open.pop()
    }
  }
  if (remaining && !after) return { shown: run.slice(remaining.length), rest: "" }
  if (remaining && after.trim() && !inWord) open.push(...(remaining.match(/..?/g) ?? []))
  return splitAt(text, run.length)
}

/** Reads the code, formula, link or tag at the start of the text. */
function readSpan(mark: string, text: string) {
  if (mark.startsWith("`")) return readCode(mark, text)
  if (mark === "[" || mark === "![") return readLink(mark, text)
  if (mark === "【") return /[】\n]/.test(text) ? splitAt(text, 1) : heldBack
  if (mark === "<") return /^<\/?[a-z]+(?:\s[^=]*=.*)?$/.test(text) ? heldBack : splitAt(text, 1)
  const formula = readFormula(text)
  if (formula) return splitAt(text, formula.raw.length)
  return unfinishedFormula.test(text) ? heldBack : splitAt(text, mark.length)
}

function readCode(ticks: string, text: string) {
  const end = text.indexOf(ticks, ticks.length)
  if (end >= 0) return splitAt(text, end + ticks.length)
  const code = text.slice(ticks.length).replace(/`+$/, "")
  if (code.includes("\n")) return splitAt(text, ticks.length)
  return code ? { shown: ticks + code + ticks, rest: "" } : heldBack
}

function readLink(mark: string, text: string) {
  const finished = /^!?\[[^\]\n]*\]\([^)\n]*\)/.exec(text)
  if (finished) return splitAt(text, finished[0].length)
  const label = /^!?\[([^\]\n]*)(?:\]\([^)\n]*)?$/.exec(text)?.[1]
  if (label === undefined) return splitAt(text, mark.length)
  return mark === "![" || label.startsWith("@") ? heldBack : { shown: "", rest: label }
}

/** Completes a table's header, which would be a paragraph full of bars until the line below it has arrived. */
function healTable(paragraph: string) {
  const match = /^((?:[^|\n].*\n)*)(\|.*)(?:\n[|:\- ]*)?$/.exec(paragraph)
  if (!match) return paragraph
  const [, above = "", head = ""] = match
  const cells = head.replace(/^\||\|\s*$/g, "")
  return cells.trim() ? `${above}|${cells}|\n|${"-|".repeat(cells.split("|").length)}` : above
}
