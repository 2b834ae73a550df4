// Maps source lines to places in a job's PDF and back, with the `synctex` program.

import { createReadStream, createWriteStream, existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { pipeline } from "node:stream/promises"
import { promisify } from "node:util"
import { createGunzip, createGzip, gunzip } from "node:zlib"
import type { PdfBox, PdfPoint, SourcePoint } from "#common/latex/records.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { ARTIFACTS } from "#desktop/local/tex/jobs.ts"
import { type Origin, projectPath } from "#desktop/local/tex/paths.ts"
import type { Programs } from "#desktop/local/tex/system/programs.ts"

export interface Lookup {
  jobFolder: string
  origin: Origin
  /** Run in the job's folder. */
  programs: Programs
  /** The current text of a project file. */
  textOf(file: string): string
}

const MAX_RECORDS_BYTES = 256 * MEBIBYTE
/** Contains the number of a page, and the position of its first box in the source. */
const PAGE_HEAD_BYTES = 40

/**
 * Copies a SyncTeX file without its records of rules. XeTeX records a rule at the line that it was reading when the
 * page was complete, often one of the next chapter. xeCJK sets an invisible rule beside most Chinese punctuation, so a
 * click there would jump to the wrong chapter.
 */
export const copyRecords = (from: string, to: string) =>
  pipeline(createReadStream(from), createGunzip(), withoutRules, createGzip({ level: 1 }), createWriteStream(to))

async function* withoutRules(chunks: AsyncIterable<Buffer>) {
  let rest = ""
  for await (const chunk of chunks) {
    const text = rest + chunk.toString("latin1")
    const end = text.lastIndexOf("\n") + 1
    rest = text.slice(end)
    yield Buffer.from(text.slice(0, end).replaceAll(/^r.*\n/gm, ""), "latin1")
  }
  yield Buffer.from(rest, "latin1")
}

export async function placeOfLine(lookup: Lookup, { file, line }: SourcePoint): Promise<PdfBox | null> {
  const path = projectPath(file, { ...lookup.origin, directory: "." })
  if (!path) return null
  const display = displayAt(lookup.textOf(path), line)
  const boxes = await boxesOfLine(lookup, { file: path, line: display?.endLine ?? line })
  const row = display?.rows.findLastIndex((first) => first <= line) ?? -1
  return rowsOf(display, boxes)[Math.max(row, 0)] ?? boxes[0] ?? null
}

export async function lineOfPlace(lookup: Lookup, { page, x, y }: PdfPoint): Promise<SourcePoint | null> {
  if (!existsSync(recordsOf(lookup))) return null
  const [field] = await runSynctex(lookup, ["edit", "-o", `${page}:${x.toFixed(3)}:${y.toFixed(3)}:${ARTIFACTS.pdf}`])
  const input = field?.("Input")
  const line = Number(field?.("Line"))
  const file = input && projectPath(input, lookup.origin)
  if (!file || !(line >= 1)) return null

  const display = displayAt(lookup.textOf(file), line)
  if (line !== display?.endLine) return { file, line }
  const rows = rowsOf(display, await boxesOfLine(lookup, { file, line }))
  const row = rows.findIndex((box) => box.page === page && y <= box.y)
  return { file, line: display.rows[row] ?? line }
}

/** The places of a line in the PDF, the best one first. */
async function boxesOfLine(lookup: Lookup, { file, line }: SourcePoint): Promise<PdfBox[]> {
  const records = existsSync(recordsOf(lookup)) && (await unpack(await readFile(recordsOf(lookup))))
  // The program needs the name under which TeX read the file. For any other path it may pick a file of the same name.
  const input = records && inputsIn(records).find(({ name }) => projectPath(name, lookup.origin) === file)
  if (!input) return []
  const answers = await runSynctex(lookup, ["view", "-i", `${line}:0:${input.name}`, "-o", ARTIFACTS.pdf])
  const boxes = answers
    .map((field) => {
      const number = (name: string) => Number(field(name))
      return { page: number("Page"), x: number("h"), y: number("v"), width: number("W"), height: number("H") }
    })
    .filter((box) => Object.values(box).every(Number.isFinite))
  const completed = pagesCompletedAt(`${input.tag},${line}`, records)
  const ownBoxes = boxes.filter(({ page }) => !completed.includes(page))
  return ownBoxes.length ? ownBoxes : boxes
}

/**
 * Picks the boxes that are the rows of a displayed formula, which all have the same width. A taller box around them
 * ends where the last row does, apart from rounding. Returns none if their number differs, because the source has
 * changed.
 */
function rowsOf(display: Display | undefined, boxes: PdfBox[]) {
  const tallestFirst = boxes.toSorted((a, b) => b.height - a.height)
  const boxesByWidth = [...Map.groupBy(tallestFirst, ({ width }) => width)].sort(([a], [b]) => b - a)
  const endOf = ({ page, y }: PdfBox) => `${page} ${Math.round(y)}`
  const columns = boxesByWidth.map(([, column]) => [...new Map(column.map((box) => [endOf(box), box])).values()])
  const rows = columns.find(({ length }) => length === display?.rows.length) ?? []
  return rows.sort((a, b) => a.page - b.page || a.y - b.y)
}

const recordsOf = ({ jobFolder }: Lookup) => join(jobFolder, ARTIFACTS.synctex)

const unpack = (packed: Buffer) => promisify(gunzip)(packed, { maxOutputLength: MAX_RECORDS_BYTES })

/** The names under which TeX read its files, with their numbers in the SyncTeX file. */
const inputsIn = (records: Buffer) =>
  [...placesAfter("\nInput:", records)].map((start) => {
    const [tag, ...name] = records.toString("utf8", start, records.indexOf("\n", start)).split(":")
    return { tag, name: name.join(":").trimEnd() }
  })

/**
 * The pages that were complete when TeX was at a line. Their headers and footers are recorded at that line, though it
 * is often the first one of the next chapter.
 */
const pagesCompletedAt = (position: string, records: Buffer) =>
  [...placesAfter("\n{", records)].flatMap((start) => {
    const [page, box] = records.toString("latin1", start, start + PAGE_HEAD_BYTES).split("\n")
    return box?.startsWith(`[${position}:`) ? Number(page) : []
  })

function* placesAfter(mark: string, records: Buffer) {
  for (let at = records.indexOf(mark); at !== -1; at = records.indexOf(mark, at + 1)) yield at + mark.length
}

/** Returns a field reader for each result, the best one first. */
async function runSynctex({ programs }: Lookup, args: readonly string[]) {
  const { code, stdout, stderr } = await programs.run("synctex", args)
  if (code !== 0) throw new Error(`synctex failed: ${stderr}`)
  const answers = stdout.split(/^Output:.*/m).slice(1)
  return answers.map((answer) => (name: string) => new RegExp(`^${name}:(.*)`, "m").exec(answer)?.[1])
}

interface Display {
  endLine: number
  /** The first line of each row. */
  rows: number[]
}

const DISPLAYS = /\\begin\{((?:align|alignat|flalign|gather|multline)\*?|split)\}(?:\{\d+\})?([^]*?\\end\{\1\})/g
/** Matches `\\` with its star and optional argument, any other command, a comment, or a single character. */
const TOKENS = /\\\\\*?(?:\[[^\]\n]*\])?|\\(?:[a-z]+|.)|%.*|\n|\S/gi

/** Finds the displayed formula that contains a line. */
function displayAt(text: string, line: number): Display | undefined {
  const endOf = (lines: number) => text.split("\n", lines).join("\n").length
  const start = endOf(line - 1)
  const end = endOf(line)
  const found = [...text.matchAll(DISPLAYS)].find(({ 0: all, index }) => index < end && index + all.length > start)
  if (!found) return undefined

  const [all, , body = ""] = found
  const rows: number[] = []
  let bodyLine = text.slice(0, found.index + all.length - body.length).split("\n").length
  let depth = 0
  let isBetweenRows = true
  for (const [token] of body.matchAll(TOKENS)) {
    if (token === "\n") bodyLine++
    else if (token.startsWith("\\\\") && depth === 0) isBetweenRows = true
    else if (!token.startsWith("%")) {
      if (isBetweenRows) rows.push(bodyLine)
      isBetweenRows = false
      if (token === "{" || token === "\\begin") depth++
      if (token === "}" || token === "\\end") depth--
    }
  }
  return { endLine: bodyLine, rows }
}
