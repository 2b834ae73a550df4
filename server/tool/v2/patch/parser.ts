// A strict parser for the patch format: a line that can't be interpreted makes the whole patch invalid.

import { Result } from "effect"
import { ToolCallError } from "#server/tool/call-error.ts"
import { endOfFile, type PatchChunk, type PatchHunk, type PatchLine, stripHeredoc } from "#server/tool/patch/parser.ts"

type Parsed<A> = Result.Result<A, ToolCallError>

const fail = (message: string) => Result.fail(new ToolCallError({ reason: "invalid", message }))

/**
 * Cuts out the lines between the markers and lets takeHunk consume them until none are left. The
 * first failure ends the whole parse, so hunks read before it are not returned. Markers with
 * nothing between them give an empty list and no error.
 */
export const parsePatchHunks = (patch: string): Parsed<readonly PatchHunk[]> =>
  Result.gen(function* () {
    const lines = stripHeredoc(patch.trim()).split(/\r?\n/)
    const begin = lines.findIndex((line) => line.trim() === "*** Begin Patch")
    // The last marker counts, because a context line may contain the same text.
    const end = lines.findLastIndex((line) => line.trim() === "*** End Patch")
    // A missing end marker is -1 and so less than any `begin` that was found; it needs no test of
    // its own.
    if (begin === -1 || end < begin) return yield* fail("Invalid patch format: missing Begin/End markers")

    const hunks: PatchHunk[] = []
    const rest = lines.slice(begin + 1, end)
    // Ends because takeHunk removes at least the header line, even if it then fails.
    while (rest.length > 0) hunks.push(yield* takeHunk(rest))
    return hunks
  })

/** Parses the first hunk. Like the functions below, removes its lines from `rest`. */
function takeHunk(rest: string[]): Parsed<PatchHunk> {
  const header = rest.shift()!
  // If nothing matches, the empty array leaves `action` undefined. The header isn't trimmed, so a
  // space before the asterisks makes it invalid.
  const [, action, written = ""] = /^\*\*\* (Add|Delete|Update) File:(.*)$/.exec(header) ?? []
  if (action === undefined) return fail(`Invalid patch line: ${header}`)
  const path = written.trim()
  if (path === "") return fail(`Invalid ${action.toLowerCase()} file path`)
  if (action === "Delete") return Result.succeed({ type: "delete", path })
  return action === "Add" ? takeAddition(path, rest) : takeUpdate(path, rest)
}

function takeAddition(path: string, rest: string[]): Parsed<PatchHunk> {
  // Stops at any line that starts with three asterisks. An added line with such text starts with
  // "+" and doesn't end the hunk.
  const lines = takeUntil(rest, /^\*\*\*/)
  const wrong = lines.find((line) => !line.startsWith("+"))
  if (wrong !== undefined) return fail(`Invalid add file line: ${wrong}`)
  // No line feed is added at the end: "+a" and "+b" give "a\nb", a further "+" gives "a\nb\n", and
  // no lines at all give an empty text.
  return Result.succeed({ type: "add", path, contents: lines.map((line) => line.slice(1)).join("\n") })
}

const takeUpdate = (path: string, rest: string[]): Parsed<PatchHunk> =>
  Result.gen(function* () {
    // Undefined means that there is no move line, and an empty string that its path is missing.
    // Only the second is an error.
    const target = /^\*\*\* Move to:(.*)$/.exec(rest[0] ?? "")?.[1]?.trim()
    if (target === "") return yield* fail("Invalid move file path")
    if (target !== undefined) rest.shift()

    const chunks: PatchChunk[] = []
    // Three asterisks start the next hunk. Any other line goes to takeChunk, which refuses it
    // unless it starts with "@@".
    while (rest.length > 0 && !rest[0]!.startsWith("***")) chunks.push(yield* takeChunk(rest))
    if (chunks.length === 0) return yield* fail(`Invalid update hunk for ${path}: expected at least one @@ chunk`)
    return { type: "update", path, ...(target !== undefined && { move_path: target }), chunks }
  })

function takeChunk(rest: string[]): Parsed<PatchChunk> {
  const header = rest.shift()!
  if (!header.startsWith("@@")) return fail(`Invalid update file line: ${header}`)
  const context = header.slice(2).trim()
  const lines = takeUntil(rest, /^(@@|\*\*\*)/)
  const wrong = lines.find((line) => !/^[-+ ]/.test(line))
  if (wrong !== undefined) return fail(`Invalid update chunk line: ${wrong}`)
  // The marker has to be removed here. Left in `rest`, it would end the loop of takeUpdate and
  // then be refused by takeHunk as an unknown header.
  const isLast = rest[0] === endOfFile
  if (isLast) rest.shift()
  return Result.succeed({
    ...(context && { change_context: context }),
    lines: lines.map((line) => ({ mark: line[0], text: line.slice(1) }) as PatchLine),
    ...(isLast && { is_end_of_file: true as const })
  })
}

/**
 * Removes and returns the lines before the first match, which itself stays in `rest` for the
 * caller. Without a match it takes everything.
 */
function takeUntil(rest: string[], pattern: RegExp) {
  const end = rest.findIndex((line) => pattern.test(line))
  return rest.splice(0, end === -1 ? rest.length : end)
}
