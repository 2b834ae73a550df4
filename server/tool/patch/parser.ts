// Parses the patch format: sections for files to add, delete and update, between a begin and an end marker.

import { Result } from "effect"
import { ToolCallError } from "#server/tool/call-error.ts"

export interface PatchLine {
  readonly mark: " " | "-" | "+"
  readonly text: string
}

export interface PatchChunk {
  /** The chunk is searched after this line of the file. */
  readonly change_context?: string
  readonly lines: readonly PatchLine[]
  readonly is_end_of_file?: true
}

export type PatchHunk =
  | { readonly type: "add"; readonly path: string; readonly contents: string }
  | { readonly type: "delete"; readonly path: string }
  | {
      readonly type: "update"
      readonly path: string
      readonly move_path?: string
      readonly chunks: readonly PatchChunk[]
    }

interface Patch {
  readonly hunks: readonly PatchHunk[]
  /** The lines that could not be interpreted. */
  readonly skipped: readonly string[]
}

export const parsePatch = (patch: string): Result.Result<Patch, ToolCallError> =>
  Result.gen(function* () {
    const lines = stripHeredoc(patch.trim()).split(/\r?\n/)
    const begin = lines.findIndex((line) => line.trim() === "*** Begin Patch")
    const end = lines.findLastIndex((line) => line.trim() === "*** End Patch")
    if (begin === -1 || end < begin) return yield* fail("Invalid patch format: missing Begin/End markers")

    const skipped: string[] = []
    const skip = (line: string) => void (line.trim() !== "" && skipped.push(line))
    const hunks: PatchHunk[] = []
    for (const section of toSections(lines.slice(begin + 1, end), skip)) hunks.push(yield* toHunk(section, skip))
    return { hunks, skipped }
  })

type Skip = (line: string) => void

const fail = (message: string) => Result.fail(new ToolCallError({ reason: "invalid", message }))

interface Section {
  readonly type: PatchHunk["type"]
  readonly path: string
  movePath?: string
  readonly lines: string[]
}

export const endOfFile = "*** End of File"

function toSections(lines: readonly string[], skip: Skip) {
  const sections: Section[] = []
  let currentSection: Section | undefined
  for (const line of lines) {
    const [, action = "", path = ""] =
      /^\*\*\* (Add File|Delete File|Update File|Move to):\s*(.*?)\s*$/.exec(line) ?? []
    const type = path === "" ? undefined : sectionTypes[action]
    if (type !== undefined) {
      sections.push({ type, path, lines: [] })
      currentSection = type === "delete" ? undefined : sections.at(-1)
    } else if (action === "Move to" && currentSection?.type === "update" && currentSection.lines.length === 0) {
      if (path !== "") currentSection.movePath = path
    } else if (currentSection !== undefined && (!line.startsWith("***") || line.trimEnd() === endOfFile)) {
      currentSection.lines.push(line)
    } else {
      currentSection = undefined
      skip(line)
    }
  }
  return sections
}

const sectionTypes: Readonly<Record<string, PatchHunk["type"]>> = {
  "Add File": "add",
  "Delete File": "delete",
  "Update File": "update"
}

function toHunk({ type, path, movePath, lines }: Section, skip: Skip): Result.Result<PatchHunk, ToolCallError> {
  switch (type) {
    case "add": {
      const added = parseMarkedLines(lines, "+", skip).map(({ text }) => text)
      return Result.succeed({ type, path, contents: added.join("\n") })
    }
    case "delete":
      return Result.succeed({ type, path })
    case "update": {
      const chunks = toChunks(lines, skip)
      return movePath === undefined && chunks.every((chunk) => chunk.lines.length === 0)
        ? fail(`Invalid update hunk for ${path}: expected at least one @@ chunk`)
        : Result.succeed({ type, path, ...(movePath !== undefined && { move_path: movePath }), chunks })
    }
  }
}

function toChunks(lines: readonly string[], skip: Skip): readonly PatchChunk[] {
  const chunks: { change_context?: string; lines: string[]; is_end_of_file?: true }[] = []
  if (beginsWithChange(lines)) chunks.push({ lines: [] })
  for (const line of lines) {
    const chunk = chunks.at(-1)
    if (line.startsWith("@@")) {
      const context = line.slice(2).trim()
      chunks.push({ ...(context && { change_context: context }), lines: [] })
    } else if (chunk === undefined || chunk.is_end_of_file) skip(line)
    else if (line.trimEnd() === endOfFile) chunk.is_end_of_file = true
    else chunk.lines.push(line)
  }
  return chunks.map((chunk) => ({ ...chunk, lines: parseMarkedLines(chunk.lines, " -+", skip) }))
}

/** Whether the first chunk lacks its "@@" line. The file names of a unified diff ("---", "+++") are not changes. */
const beginsWithChange = (lines: readonly string[]) =>
  lines.find((line) => /^(@@|[-+])/.test(line) && !/^(---|\+\+\+) /.test(line))?.startsWith("@@") === false

/** Returns the lines that begin with a mark. Models often omit the mark of an empty line, which then gets the first. */
function parseMarkedLines(lines: readonly string[], marks: string, skip: Skip) {
  const fitting: string[] = []
  for (const line of lines) {
    if (line === "" || marks.includes(line[0]!)) fitting.push(line)
    else skip(line)
  }
  return withoutLastBlanks(fitting).map((line) => ({ mark: line[0] ?? marks[0], text: line.slice(1) }) as PatchLine)
}

/** Removes empty lines at the end, which only separate sections and chunks. */
const withoutLastBlanks = (lines: readonly string[]) => lines.slice(0, lines.findLastIndex((line) => line !== "") + 1)

/** Some models wrap the patch in a shell heredoc. */
export const stripHeredoc = (text: string) => heredoc.exec(text)?.groups?.["patch"] ?? text

const heredoc =
  /^(?:cat\s+|apply_patch\s+)?<<\s*(?<quote>['"]?)(?<delimiter>\w+)\k<quote>\s*\n(?<patch>[\s\S]*?)\n\k<delimiter>\s*$/
