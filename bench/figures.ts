// Writes the tables of docs/figures.md.

import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Row } from "#bench/side.ts"

/**
 * One line of a table in the document. The names in rows must be exactly the work of rows in
 * bench/main.ts, because toTableRow finds the results by comparing them.
 */
interface Line {
  readonly work: string
  /** The names of the benchmarks whose figures it shows. */
  readonly rows: readonly string[]
  /** What they are measured beside, if the reader can learn something from it. */
  readonly beside?: string
}

/**
 * The medians of one measured row. The second figure is undefined if the row has no reference.
 */
export interface Result {
  readonly row: Row
  readonly ours: number
  readonly beside?: number | undefined
}

/**
 * Each key must be a heading of the second level in the document, with a blank line and a table
 * below it. Under a new heading without a table, writeFigures finds nothing to replace. The keys
 * also become part of a regular expression, so characters with a meaning there would need
 * escaping.
 */
const tables: Record<string, readonly Line[]> = {
  "The window": [
    {
      work: "second start, until the message box takes keys",
      rows: ["window: signed-in start until it takes keys"],
      beside: "an empty window"
    },
    { work: "scripts of the first screen", rows: ["window: scripts of the first screen"] },
    { work: "from the model's words to the screen", rows: ["timeline: delta to the screen"] },
    {
      work: "key to screen while an answer streams, 95th percentile",
      rows: ["composer: key to paint while streaming, p95"],
      beside: "a bare field"
    },
    {
      work: "2,000 lines of code in an answer, longest pause: while they stream; shown again",
      rows: ["code: 2,000 lines streamed, longest task", "code: 2,000 lines shown again, longest task"]
    },
    {
      work: "the same for 400 lines",
      rows: ["code: 400 lines streamed, longest task", "code: 400 lines shown again, longest task"]
    },
    {
      work: "open a conversation of 5,000 messages; switch back to it",
      rows: ["timeline: open 5,000 messages", "timeline: switch back to 5,000"],
      beside: "one of 10"
    },
    { work: "list of 5,000 conversations, scrolling", rows: ["sidebar: scrolling through 5,000"] },
    {
      work: "changes of 300 files; of one with 20,000 lines, first rows",
      rows: ["review: 300 files, first rows", "review: 20,000 lines, first rows"]
    },
    { work: "terminal: key to screen", rows: ["terminal: key to echo, median"] },
    { work: "search for a command or file", rows: ["palette: key to results, 20,000 files"] }
  ],
  Papers: [
    {
      work: "LaTeX editor: key to screen, 95th percentile",
      rows: ["LaTeX: key to paint, 250,000 characters, 50 proposals, p95"],
      beside: "a bare editor"
    },
    {
      work: "compile after an edit, until its page shows",
      rows: ["LaTeX: compile after an edit, until its page shows"],
      beside: "TeX by hand"
    },
    { work: "PDF of 300 pages: first page", rows: ["PDF of 300 pages: first page"] },
    { work: "import of a thesis with 300 files", rows: ["LaTeX: import of 300 files"] },
    { work: "search through 500 papers", rows: ["knowledge base: search 500 papers"] }
  ],
  "The agent server": [
    { work: "start to the first request to the model", rows: ["cold turn: start to first request"] },
    {
      work: "each of the first ten steps that read a file; that run a command",
      rows: ["first ten steps: read", "first ten commands: one"]
    },
    { work: "a later step that reads a file", rows: ["tool step: reply to next request"] },
    {
      work: "a long answer: processor time for each piece of text; peak memory",
      rows: ["first 20,000 deltas: CPU", "first 20,000 deltas: peak memory"]
    },
    { work: "memory at rest; at the peak of a first turn", rows: ["memory at rest", "memory: peak of a cold turn"] },
    { work: "taking back a change of 500 files", rows: ["revert of 500 files"] },
    {
      work: "a command that writes 10,000 files; taking them back",
      rows: ["turn of 10,000 new files", "revert of 10,000 new files"]
    },
    {
      work: "a step that reads a file, among 1,000; 100,000 files",
      rows: ["snapshots: read among 1,000 files", "snapshots: read among 100,000 files"],
      beside: "without undo"
    },
    {
      work: "the same for a command that only reads",
      rows: ["snapshots: cat among 1,000 files", "snapshots: cat among 100,000 files"],
      beside: "without undo"
    },
    {
      work: "the same for a command that could change any file",
      rows: ["snapshots: sh among 1,000 files", "snapshots: sh among 100,000 files"],
      beside: "without undo"
    }
  ]
}

/**
 * With --write, bench/main.ts measures the rows with these names and compares their number with
 * that of the results. A name that is listed twice would keep the two numbers from being equal.
 */
export const documentedRows = Object.values(tables).flatMap((lines) => lines.flatMap(({ rows }) => rows))

/**
 * Needs a result for each documented name, since toTableRow doesn't check for missing ones. It
 * replaces the date and the tables, and the other text of the page stays.
 */
export function writeFigures(results: readonly Result[]) {
  const path = join(import.meta.dirname, "../docs/figures.md")
  const today = new Date().toLocaleDateString("en-GB", { dateStyle: "long" })
  // The lookbehind keeps the words before the date. The British long format gives day, month and
  // year, which the pattern matches again the next time.
  let page = readFileSync(path, "utf8").replace(/(?<=Measured on )\d+ \w+ \d+/, today)
  for (const [heading, lines] of Object.entries(tables)) {
    const table = [
      "| work | Quorvel | beside it |",
      "| --- | --- | --- |",
      ...lines.map((line) => toTableRow(line, results))
    ]
    // Replaces the consecutive lines that start with a bar, directly below the heading and its
    // blank line. The match ends at the first other line, so text after the table is kept.
    page = page.replace(new RegExp(`(?<=## ${heading}\n\n)(\\|.*\n)+`), `${table.join("\n")}\n`)
  }
  writeFileSync(path, page)
}

/**
 * Several figures share a cell: medians of 812 and 1234 ms become "812 ms; 1.2 s". The last cell
 * stays empty if the line doesn't name a reference, even where one was measured.
 */
function toTableRow({ work, rows, beside }: Line, results: readonly Result[]) {
  const shown = rows.map((name) => results.find(({ row }) => row.work === name)!)
  const format = (side: "ours" | "beside") =>
    shown.map((result) => formatFigure(result[side]!, result.row.unit)).join("; ")
  return `| ${work} | ${format("ours")} | ${beside ? `${format("beside")}, ${beside}` : ""} |`
}

/**
 * Rounds to two digits below 100 and to three from there: 47.3 becomes 47, and 12,345 becomes
 * 12300. Number turns the exponent form that toPrecision gives for large figures, such as
 * "1.23e+4", back into plain digits.
 */
function formatFigure(figure: number, unit: string) {
  // The browser doesn't report shorter tasks.
  if (figure === 0) return "under 50 ms"
  // Calls itself once at most, because the unit is then seconds: 1234 ms becomes 1.234 and is
  // shown as "1.2 s".
  if (unit === "ms" && figure >= 1000) return formatFigure(figure / 1000, "s")
  return `${Number(figure.toPrecision(figure < 100 ? 2 : 3))} ${unit === "fps" ? "frames/s" : unit}`
}
