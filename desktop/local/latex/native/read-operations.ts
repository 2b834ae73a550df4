// The operations with which the agent reads a project. Offsets count code points.

import type { TextRange } from "#common/latex/change.ts"
import { onlyOccurrence, unitOffsets } from "#common/latex/locate.ts"
import { codePointCount, offsetByCodePoints } from "#common/latex/place.ts"
import { messageText } from "#common/native/message-text.ts"
import type { NativeArguments } from "#desktop/cloud/latex/native-schema.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { linesOf, withLineEndsOf } from "#desktop/local/latex/native/lines.ts"
import { search } from "#desktop/local/latex/native/search.ts"
import {
  currentTextFile,
  fitRows,
  jsonBytes,
  type Operations,
  plainPath,
  textFile,
  type Workspace
} from "#desktop/local/latex/native/workspace.ts"

export type ReadOperationName =
  | "list_latex_files"
  | "read_latex_file"
  | "read_latex_range"
  | "find_latex_text"
  | "read_latex_pending_edits"
  | "read_latex_compile_errors"
  | "locate_latex_pdf"

const DEFAULT_CHARACTERS = 20_000
/** Code points of a proposal's texts in a list. */
const MAX_PREVIEW_LENGTH = 300

export const READ_OPERATIONS: Operations<ReadOperationName, object | Promise<object>> = {
  list_latex_files: {
    description: "List the project's files with their kinds and versions, and name its main file and engine.",
    run({ files, project, budgetBytes }) {
      const listed = files.list(project.id).map(({ path, kind, version, size }) => ({ path, kind, version, size }))
      // Texts come first, so that they are not cut off in a project with hundreds of figures.
      listed.sort((left, right) => Number(right.kind === "text") - Number(left.kind === "text"))
      const { rows, truncated } = fitRows(listed, budgetBytes)
      return { main_file: project.mainFile, engine: project.engine, files: rows, total: listed.length, truncated }
    }
  },

  read_latex_file: {
    description:
      "Read a text file (by default the open one, else the main file), whole or by lines or offsets. " +
      "When `truncated`, read on with `start` set to the answer's `end`.",
    run: read
  },

  read_latex_range: { description: "Read the code points from `start` up to `end` of a text file.", run: read },

  find_latex_text: {
    description:
      "Search the text files for a literal text or a JavaScript regular expression. " +
      "Each match has a `match_id`, which is the safest way to replace it.",
    run: search
  },

  read_latex_pending_edits: {
    description: "List the proposals that wait for the user, newest first; with `include_resolved` also decided ones.",
    run({ proposals, project, budgetBytes }, { path, include_resolved, edit_ids = [] }) {
      const listProposals = include_resolved ? proposals.all : proposals.pending
      const edits = (edit_ids.length > 0 ? proposals.selected(project.id, { edit_ids }) : listProposals(project.id))
        .filter((proposal) => path === undefined || proposal.path === plainPath(path))
        .map(({ id, batchID, path, status, rationale, place, newText }) => {
          const texts = { old_text: preview(place.oldText), new_text: preview(newText) }
          return { id, batch_id: batchID, path, status, rationale, ...texts }
        })
      const { rows, truncated } = fitRows(edits.reverse(), budgetBytes)
      return { edits: rows, truncated }
    }
  },

  read_latex_compile_errors: {
    description: "The status and the errors of the newest compilation, and what its PDF lacks. It does not compile.",
    async run({ compiles, project, budgetBytes }) {
      const report = await compiles.newestReport(project.id)
      if (!report) throw new HttpError("not_found", messageText("local.notCompiled"))
      const { rows, truncated } = fitRows(report.errors, budgetBytes)
      return { ...report, errors: rows, truncated }
    }
  },

  locate_latex_pdf: {
    description: "Show the user the PDF page of a line, or of a text that occurs once, in a successful compilation.",
    async run(workspace, { job_id, ...input }) {
      const { path, text } = currentTextFile(workspace, input)
      const offset = onlyOccurrence(text, withLineEndsOf(text, input.text ?? ""))
      const line = offset === undefined ? input.line : linesOf(text).lineAt(offset)
      if (line === undefined) throw new HttpError("not_found", messageText("local.passageUnclear", { path }))
      const box = await workspace.compiles.pdfPlaceOf(workspace.project.id, job_id, { file: path, line })
      if (!box) throw new HttpError("not_found", messageText("local.notInPdf", { path, line }))
      return { path, line, job_id, pdf_page: box.page }
    }
  }
}

function read(workspace: Workspace, input: NativeArguments<"read_latex_file">) {
  const { path, version, text } = textFile(workspace, input.path ?? workspace.activePath ?? workspace.project.mainFile)
  const lines = linesOf(text)
  const { from, to } = requestedRange(text, lines, input)
  let end = Math.min(to, offsetByCodePoints(text, from, input.max_chars ?? DEFAULT_CHARACTERS))
  while (jsonBytes(text.slice(from, end)) > workspace.budgetBytes)
    end = offsetByCodePoints(text, from, Math.floor(codePointCount(text.slice(from, end)) * 0.9))
  return {
    path,
    version,
    start: codePointCount(text.slice(0, from)),
    end: codePointCount(text.slice(0, end)),
    start_line: lines.lineAt(from),
    end_line: lines.lineAt(Math.max(from, end - 1)),
    total_chars: codePointCount(text),
    total_lines: lines.count,
    truncated: end < to,
    content: text.slice(from, end)
  }
}

/** An end beyond the text is moved to its end. A start beyond the text is an error. */
function requestedRange(
  text: string,
  lines: ReturnType<typeof linesOf>,
  { start = 0, end = Infinity, start_line, end_line }: NativeArguments<"read_latex_file">
): TextRange {
  const offsets = unitOffsets(text, [start, end])
  const from = start_line === undefined ? offsets.get(start) : lines.startOf(start_line)
  if (from === undefined || (from > 0 && from === text.length))
    throw new HttpError(
      "invalid",
      messageText("local.beyondEnd", { lines: lines.count, characters: codePointCount(text) })
    )
  return { from, to: end_line === undefined ? (offsets.get(end) ?? text.length) : lines.startOf(end_line + 1) }
}

function preview(text: string) {
  const end = offsetByCodePoints(text, 0, MAX_PREVIEW_LENGTH)
  return end < text.length ? `${text.slice(0, end)}…` : text
}
