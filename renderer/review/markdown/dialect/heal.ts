import { readFormula } from "#renderer/review/markdown/dialect/math.ts"

/** Completes what the end of a streamed text leaves open, or holds it back, so that it looks as it soon will. */
export function heal(text: string) {
  const fences = [...text.matchAll(/^[ \t>]*(?:(?:[-*+]|\d+[.)]) +)?(?:`{3,}[^`\n]*|~{3,}.*)$/gm)]
  if (fences.length % 2 === 1 || /^ {0,3}<svg\s/.test(text)) return text
  const lastFence = fences.at(-1)
  const gap = text.lastIndexOf("\n\n")
  const start = Math.max(gap < 0 ? 0 : gap + 2, lastFence ? lastFence.index + lastFence[0].length : 0)
  // A lone "-" would underline the line above as a heading, for the moment until its list item arrives.
  const paragraph = text.slice(start).replace(/(^|\n)[ \t]*(?:[-=*#]{1,2}|\d+\.)[ \t]*$/, "")
  return text.slice(0, start) + healTable(healInline(paragraph))
}

/** What may begin or end something inline, and the line starts at which all that is open is given up. */
const marks = /\\[^]?|\$|`+|\*+|_+|~~|!?\[|<(?=\/?[a-z][^>\n]*$)|\n(?=[ \t>]*(?:[-*+] |\d+[.)] |#+ |\|))/g

function healInline(paragraph: string) {
  let open: string[] = []
  let healed = ""
  // Not read from `healed`: whoever looks into a growing string has it copied each time.
  let before = ""
  let rest = paragraph
  const show = (text: string) => {
    healed += text
    before = text.slice(-1) || before
  }
  for (let found = find(rest); found; found = find(rest)) {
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

function find(text: string) {
  marks.lastIndex = 0
  return marks.exec(text)
}

const heldBack = { shown: "", rest: "" }
const passed = (text: string, length: number) => ({ shown: text.slice(0, length), rest: text.slice(length) })

/** Opens or closes emphasis in `open`. */
function readDelimiter(run: string, before: string, text: string, open: string[]) {
  const after = text.charAt(run.length)
  const inWord = run.startsWith("_") ? /[\p{L}\d]/u.test(before) : run === "*" && /\w/.test(before) && /\w/.test(after)
  let left = run
  if (before.trim() && !(inWord && /[\p{L}\d]/u.test(after))) {
    for (let last = open.at(-1); last && left.startsWith(last); last = open.at(-1)) {
      left = left.slice(last.length)
      open.pop()
    }
  }
  if (left && !after) return { shown: run.slice(left.length), rest: "" }
  if (left && after.trim() && !inWord) open.push(...(left.match(/..?/g) ?? []))
  return passed(text, run.length)
}

/** Code, a formula, a link or a tag, with which the text begins. */
function readSpan(mark: string, text: string) {
  if (mark.startsWith("`")) return readCode(mark, text)
  if (mark === "[" || mark === "![") return readLink(mark, text)
  if (mark === "<") return /^<\/?[a-z]+(?:\s[^=]*=.*)?$/.test(text) ? heldBack : passed(text, 1)
  const formula = readFormula(text)
  if (formula) return passed(text, formula.raw.length)
  return unfinishedFormula.test(text) ? heldBack : passed(text, mark.length)
}

/** Half a formula can't be typeset. After one dollar sign, only what looks like TeX counts: it may be money. */
const unfinishedFormula =
  /^(?:\\$|\\\((?![^]*\\\))|\\\[(?![^]*\\\])|\$\$(?![^]*\$\$)|\$(?!\d)(?:[!-#%-~]*|[ -#%-~]*[\\^_=][^$\n]{0,200})$)/

function readCode(ticks: string, text: string) {
  const end = text.indexOf(ticks, ticks.length)
  if (end >= 0) return passed(text, end + ticks.length)
  const code = text.slice(ticks.length).replace(/`+$/, "")
  if (code.includes("\n")) return passed(text, ticks.length)
  return code ? { shown: ticks + code + ticks, rest: "" } : heldBack
}

function readLink(mark: string, text: string) {
  const finished = /^!?\[[^\]\n]*\]\([^)\n]*\)/.exec(text)
  if (finished) return passed(text, finished[0].length)
  const label = /^!?\[([^\]\n]*)(?:\]\([^)\n]*)?$/.exec(text)?.[1]
  if (label === undefined) return passed(text, mark.length)
  return mark === "![" || label.startsWith("@") ? heldBack : { shown: "", rest: label }
}

/** A table's head is a paragraph full of bars until the rule below it is complete. */
function healTable(paragraph: string) {
  const match = /^((?:[^|\n].*\n)*)(\|.*)(?:\n[|:\- ]*)?$/.exec(paragraph)
  if (!match) return paragraph
  const [, above = "", head = ""] = match
  const cells = head.replace(/^\||\|\s*$/g, "")
  return cells.trim() ? `${above}|${cells}|\n|${"-|".repeat(cells.split("|").length)}` : above
}
