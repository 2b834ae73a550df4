// From a line to its place in a job's PDF and back, by the `synctex` program.

import { createReadStream, createWriteStream, existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { pipeline } from "node:stream/promises"
import { promisify } from "node:util"
import { createGunzip, createGzip, gunzip } from "node:zlib"
import type { PdfBox, PdfPoint, SourcePoint } from "#common/latex/records.ts"
import { MEBIBYTE } from "../http/body.ts"
import { ARTIFACTS } from "./jobs.ts"
import { type Origin, projectPath } from "./paths.ts"
import type { Programs } from "./system/programs.ts"

export interface Lookup {
  jobFolder: string
  origin: Origin
  /** In the job's folder. */
  programs: Programs
}

const MAX_RECORDS_BYTES = 256 * MEBIBYTE
const INPUT = "\nInput:"

/**
 * Leaves out the rules: XeTeX records each at the line that it was reading when the page was complete, often one of the
 * next chapter. As xeCJK sets an invisible rule beside most Chinese marks, a click near one would lead there.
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
  // Given a mere path, the program also takes a file of that name in another folder.
  const path = projectPath(file, { ...lookup.origin, directory: "." })
  const input = path && (await inputsOf(lookup)).find((name) => projectPath(name, lookup.origin) === path)
  if (!input) return null
  const field = await ask(lookup, ["view", "-i", `${line}:0:${input}`, "-o", ARTIFACTS.pdf])
  const number = (name: string) => Number(field(name))
  const box = { page: number("Page"), x: number("h"), y: number("v"), width: number("W"), height: number("H") }
  return Object.values(box).every(Number.isFinite) ? box : null
}

export async function lineOfPlace(lookup: Lookup, { page, x, y }: PdfPoint): Promise<SourcePoint | null> {
  if (!existsSync(recordsOf(lookup))) return null
  const field = await ask(lookup, ["edit", "-o", `${page}:${x.toFixed(3)}:${y.toFixed(3)}:${ARTIFACTS.pdf}`])
  const [input, line] = [field("Input"), Number(field("Line"))]
  const file = input && projectPath(input, lookup.origin)
  return file && line >= 1 ? { file, line } : null
}

const recordsOf = ({ jobFolder }: Lookup) => join(jobFolder, ARTIFACTS.synctex)

/** The names under which TeX has read its files. */
async function inputsOf(lookup: Lookup) {
  if (!existsSync(recordsOf(lookup))) return []
  const records = await promisify(gunzip)(await readFile(recordsOf(lookup)), { maxOutputLength: MAX_RECORDS_BYTES })
  const names: string[] = []
  for (let at = records.indexOf(INPUT); at !== -1; at = records.indexOf(INPUT, at + 1)) {
    const numbered = records.toString("utf8", at + INPUT.length, records.indexOf("\n", at + 1))
    names.push(numbered.replace(/^\d+:/, "").trimEnd())
  }
  return names
}

/** Gives the fields of the first and best answer. Finding nothing is no failure. */
async function ask({ programs }: Lookup, args: readonly string[]) {
  const { code, stdout, stderr } = await programs.run("synctex", args)
  if (code !== 0) throw new Error(`synctex failed: ${stderr}`)
  const lines = stdout.split(/\r?\n/)
  return (name: string) => lines.find((line) => line.startsWith(`${name}:`))?.slice(name.length + 1)
}
