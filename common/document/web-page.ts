// Extracts the text of a web page that was saved as a .doc file, as systems of universities do.

import { Parser } from "htmlparser2"
import { LOWERED, RAISED, writeMarks } from "#common/document/text-marks.ts"

const SKIPPED = new Set(["script", "style", "title", "xml"])
const BLOCKS = new Set("p div h1 h2 h3 h4 h5 h6 li tr br table ul ol pre blockquote".split(" "))

export function webPageText(html: string) {
  const lines = [""]
  let skippedDepth = 0
  let shift = ""
  const parser = new Parser({
    onopentagname(name) {
      if (SKIPPED.has(name)) skippedDepth++
      if (name === "sup") shift = RAISED
      if (name === "sub") shift = LOWERED
    },
    ontext(text) {
      if (skippedDepth === 0) lines[lines.length - 1] += text.replace(/\s+/g, " ").replace(/\S/gu, `${shift}$&`)
    },
    onclosetag(name) {
      if (SKIPPED.has(name)) skippedDepth--
      if (/^su[bp]$/.test(name)) shift = ""
      if (/^t[dh]$/.test(name)) lines[lines.length - 1] += "\t"
      else if (BLOCKS.has(name)) lines.push("")
    }
  })
  parser.end(html)
  return writeMarks(lines.join("\n"))
}
