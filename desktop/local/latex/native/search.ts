// The agent's text search in a project.

import { posix } from "node:path"
import { runInNewContext } from "node:vm"
import { isRecord } from "#common/json.ts"
import { splitsSurrogatePair, type TextRange } from "#common/latex/change.ts"
import { offsetByCodePoints, placeOf } from "#common/latex/place.ts"
import { messageText } from "#common/native/message-text.ts"
import { describeReading, isAsWritten, literalPatterns } from "#common/text/literal-pattern.ts"
import type { NativeArguments } from "#desktop/cloud/latex/native-schema.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { linesOf } from "#desktop/local/latex/native/lines.ts"
import { fitRows, type TextFile, textFile, type Workspace } from "#desktop/local/latex/native/workspace.ts"

type Search = NativeArguments<"find_latex_text">

const DEFAULT_RESULTS = 30
/** The search blocks the process, so nothing else is answered or saved meanwhile. */
const TIME_LIMIT_MS = 1000
/** Code points on each side of a match. A line can be much longer, because a paragraph is often a single line. */
const MAX_CONTEXT = 400

/**
 * Searches the candidate files and describes each hit with a match_id, its position and some
 * context. A regex pattern may first be tried in literal form, and that reading wins if at least
 * one of its hits passes isAsWritten. Otherwise the pattern runs as it was given. Each of the two
 * attempts has its own time limit.
 */
export function search(workspace: Workspace, input: Search) {
  const { max_results: maxResults = DEFAULT_RESULTS } = input
  const candidates = filesOf(workspace, input)
  const find = (text: string) => {
    const pattern = patternOf({ ...input, pattern: text })
    return withTimeLimit(() => {
      const hits: (TextRange & { file: TextFile })[] = []
      // Stops one hit beyond maxResults, at 31 by default, because push returns the new length.
      // The extra hit is never returned, but it lets the result report that there are more.
      for (const file of candidates.filter(({ path }) => isWanted(path, input)))
        for (const range of rangesIn(file.text, pattern)) if (hits.push({ file, ...range }) > maxResults) return hits
      return hits
    })
  }
  const isMeant = ({ file, from, to }: TextRange & { file: TextFile }) =>
    isAsWritten(file.text.slice(from, to), input.pattern)
  // "\sin" would match every word that begins with "in".
  const literals = input.regex ? literalPatterns(input.pattern) : []
  const literal = literals.length > 0 ? find(literals.join("|")) : []
  const isLiteral = literal.some(isMeant)
  const found = isLiteral ? literal : find(input.pattern)
  const reading = input.regex ? describeReading(input.pattern, isLiteral) : ""

  const matches = found.slice(0, maxResults).map(({ file, from, to }) => {
    const { text, path, version } = file
    const place = placeOf(text, { from, to })
    // Only the shown text is capped. The stored place still covers the whole match, so a match_id
    // stands for all of it even if text_truncated is set.
    const shownEnd = Math.min(to, offsetByCodePoints(text, from, MAX_CONTEXT))
    const lines = linesOf(text)
    const context = contextOf(text, lines, { from, to: shownEnd }, input)
    return {
      match_id: workspace.matches.add({ fileID: file.id, place }),
      path,
      version,
      line: lines.lineAt(from),
      start: place.start,
      end: place.end,
      text: text.slice(from, shownEnd),
      ...(shownEnd < to && { text_truncated: true }),
      context
    }
  })
  const { rows, truncated } = fitRows(matches, workspace.budgetBytes)
  return {
    matches: rows,
    truncated: truncated || found.length > maxResults,
    ...(reading && found.length > 0 && { reading })
  }
}

function patternOf({ pattern, regex, ignore_case }: Search) {
  // matchAll in rangesIn throws without "g". With "m", ^ and $ match at each line, not just at the
  // ends of the file.
  const flags = ignore_case ? "gmi" : "gm"
  // Escaping comes first, or it would also escape the inserted "\r?\n". A line break in the
  // pattern then matches both styles of line ending.
  if (!regex) return new RegExp(pattern.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\r?\n/g, "\\r?\\n"), flags)
  // Unicode mode is needed for \p{…}, but it rejects unescaped braces, which are common in searches for LaTeX code.
  const needsUnicode = /\\[pP]\{\w+(=\w+)?\}|[\u{10000}-\u{10ffff}]/u.test(pattern)
  try {
    return new RegExp(pattern, needsUnicode ? `${flags}u` : flags)
  } catch (error) {
    throw new HttpError("invalid", messageText("local.badPattern", { reason: String(error) }))
  }
}

/**
 * A named path must be a text file, or textFile throws. Without a path, files of other kinds are
 * skipped silently.
 */
function filesOf(workspace: Workspace, { path }: Search): TextFile[] {
  if (path !== undefined) return [textFile(workspace, path)]
  const { files, project } = workspace
  return files.list(project.id).flatMap((file) => (file.kind === "text" ? [{ ...file, text: files.text(file) }] : []))
}

/** Protects against catastrophic backtracking. Only the timeout of `node:vm` can interrupt a regular expression. */
function withTimeLimit<Result>(work: () => Result): Result {
  try {
    // The timeout covers all that work does synchronously, including the functions it calls
    // outside the new context. Work must therefore finish its matching before it returns, which is
    // why find collects the hits in an array instead of returning the lazy generator.
    return runInNewContext("work()", { work }, { timeout: TIME_LIMIT_MS })
  } catch (error) {
    if (!isRecord(error) || error["code"] !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error
    throw new HttpError("invalid", messageText("local.slowPattern"))
  }
}

function isWanted(path: string, { file_types: types = [], glob }: Search) {
  // Accepts "tex", ".tex" and "*.tex" alike, in upper or lower case.
  const hasType = (type: string) => path.toLowerCase().endsWith(`.${type.toLowerCase().replace(/^\*?\./, "")}`)
  if (types.length > 0 && !types.some(hasType)) return false
  // A glob without a slash is compared with the file name alone, so "*.tex" also finds
  // "chapters/intro.tex".
  return !glob || posix.matchesGlob(glob.includes("/") ? path : posix.basename(path), glob)
}

/**
 * Yields non-empty ranges, widened so that they don't cut a surrogate pair. Without Unicode mode,
 * "." matches the first half of an emoji at 0 to 1, which becomes 0 to 2. The second half then
 * ends at 2, not after lastEnd, and is skipped.
 */
function* rangesIn(text: string, pattern: RegExp): Generator<TextRange> {
  let lastEnd = 0
  for (const { index, 0: matched } of text.matchAll(pattern)) {
    const end = index + matched.length
    if (matched === "" || end <= lastEnd) continue
    lastEnd = end + Number(splitsSurrogatePair(text, end))
    yield { from: index - Number(splitsSurrogatePair(text, index)), to: lastEnd }
  }
}

function contextOf(text: string, lines: ReturnType<typeof linesOf>, { from, to }: TextRange, input: Search) {
  const { context_lines: contextLines = 0, context_mode: mode } = input
  const isFilled = (line: number) => text.slice(lines.startOf(line), lines.startOf(line + 1)).trim() !== ""
  let first = lines.lineAt(from)
  // The end is exclusive, so a match that includes its line break would otherwise count as
  // reaching the next line.
  let last = lines.lineAt(to - 1)
  while (mode === "paragraph" && first > 1 && isFilled(first - 1)) first--
  while (mode === "paragraph" && isFilled(last + 1)) last++
  const start = Math.max(lines.startOf(first - contextLines), offsetByCodePoints(text, from, -MAX_CONTEXT))
  return text
    .slice(start, Math.min(lines.startOf(last + contextLines + 1), offsetByCodePoints(text, to, MAX_CONTEXT)))
    .trimEnd()
}
