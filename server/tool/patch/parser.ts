// The patch format: sections for the files to add, delete and update, between a line that begins and one that ends them.

import { Result, Schema } from "effect"

export class PatchError extends Schema.TaggedError<PatchError>()("PatchError", { message: Schema.String }) {}

export interface PatchLine {
  readonly mark: " " | "-" | "+"
  readonly text: string
}

export interface PatchChunk {
  /** A line of the file after which the chunk is looked for. */
  readonly change_context?: string
  readonly lines: ReadonlyArray<PatchLine>
  readonly is_end_of_file?: true
}

export type PatchHunk =
  | { readonly type: "add"; readonly path: string; readonly contents: string }
  | { readonly type: "delete"; readonly path: string }
  | {
      readonly type: "update"
      readonly path: string
      readonly move_path?: string
      readonly chunks: ReadonlyArray<PatchChunk>
    }

/** A line that fits nowhere is refused if it may be a change, or a line of the text that lost its mark. */
export const parsePatch = (patch: string) =>
  Result.gen(function* () {
    const lines = stripHeredoc(patch.trim()).split(/\r?\n/)
    const begin = lines.findIndex((line) => line.trim() === "*** Begin Patch")
    const end = lines.findLastIndex((line) => line.trim() === "*** End Patch")
    if (begin === -1 || end < begin) return yield* fail("Invalid patch format: missing Begin/End markers")

    const hunks: Array<PatchHunk> = []
    for (const section of yield* toSections(lines.slice(begin + 1, end))) hunks.push(yield* toHunk(section))
    return hunks
  })

const fail = (message: string) => Result.fail(new PatchError({ message }))

interface Section {
  readonly type: PatchHunk["type"]
  readonly path: string
  movePath?: string
  readonly lines: Array<string>
}

const endOfFile = "*** End of File"

const toSections = (lines: ReadonlyArray<string>) =>
  Result.gen(function* () {
    const sections: Array<Section> = []
    for (const line of lines) {
      const section = sections.at(-1)
      const [, action, path = ""] = /^\*\*\* (Add File|Delete File|Update File|Move to):(.*)$/.exec(line) ?? []
      if (action !== undefined && path.trim() === "") return yield* fail(`Missing path in patch line: ${line}`)
      if (action === "Move to" && section?.type === "update" && section.lines.length === 0) {
        section.movePath = path.trim()
      } else if (action !== undefined && action !== "Move to") {
        sections.push({ type: types[action]!, path: path.trim(), lines: [] })
      } else if (
        section !== undefined &&
        section.type !== "delete" &&
        (!line.startsWith("***") || line.trimEnd() === endOfFile)
      ) {
        section.lines.push(line)
      } else if (/^([-+]|@@|\*\*\*)/.test(line.trimStart())) {
        return yield* fail(`Invalid patch line: ${line}`)
      }
    }
    return sections
  })

const types: Readonly<Record<string, PatchHunk["type"]>> = {
  "Add File": "add",
  "Delete File": "delete",
  "Update File": "update"
}

const toHunk = ({ type, path, movePath, lines }: Section): Result.Result<PatchHunk, PatchError> => {
  const body = withoutLastBlanks(lines)
  switch (type) {
    case "add": {
      const stray = body.find((line) => line !== "" && !line.startsWith("+"))
      if (stray !== undefined) return fail(`Invalid add file line: ${stray}`)
      return Result.succeed({ type, path, contents: body.map((line) => line.slice(1)).join("\n") })
    }
    case "delete":
      return Result.succeed({ type, path })
    case "update":
      return Result.flatMap(toChunks(body), (chunks) =>
        movePath === undefined && chunks.every((chunk) => chunk.lines.length === 0)
          ? fail(`Invalid update hunk for ${path}: expected at least one @@ chunk`)
          : Result.succeed({ type, path, ...(movePath !== undefined && { move_path: movePath }), chunks })
      )
  }
}

/** The first chunk may lack its "@@" line. */
const toChunks = (lines: ReadonlyArray<string>) =>
  Result.gen(function* () {
    const chunks: Array<{ change_context?: string; lines: Array<string>; is_end_of_file?: true }> = []
    for (const line of lines) {
      const context = line.startsWith("@@") ? line.slice(2).trim() : undefined
      if (context !== undefined || chunks.length === 0) {
        chunks.push({ ...(context && { change_context: context }), lines: [] })
      }
      const chunk = chunks.at(-1)!
      if (context !== undefined) continue
      if (line.trimEnd() === endOfFile) chunk.is_end_of_file = true
      else chunk.lines.push(line)
    }
    const parsed: Array<PatchChunk> = []
    for (const chunk of chunks) {
      const body: Array<PatchLine> = []
      for (const line of withoutLastBlanks(chunk.lines)) body.push(yield* toLine(line))
      parsed.push({ ...chunk, lines: body })
    }
    return parsed
  })

/** Many models leave out the blank that marks an empty line as kept. */
const toLine = (line: string): Result.Result<PatchLine, PatchError> => {
  const mark = line === "" ? " " : line[0]
  return mark === " " || mark === "-" || mark === "+"
    ? Result.succeed({ mark, text: line.slice(1) })
    : fail(`Invalid update chunk line: ${line}`)
}

/** Empty lines before the next section or chunk only set it apart. */
const withoutLastBlanks = (lines: ReadonlyArray<string>) =>
  lines.slice(0, lines.findLastIndex((line) => line !== "") + 1)

/** Some models wrap a patch as they would for a shell. */
const stripHeredoc = (text: string) =>
  /^(?:cat\s+|apply_patch\s+)?<<\s*(['"]?)(\w+)\1\s*\n([\s\S]*?)\n\2\s*$/.exec(text)?.[3] ?? text
