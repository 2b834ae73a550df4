// The operations with which the agent proposes edits or new files. They don't change any text.

import type { TextRange } from "#common/latex/change.ts"
import { findPlaces, locateLatexReview, onlyOccurrence } from "#common/latex/locate.ts"
import { placeOf } from "#common/latex/place.ts"
import { messageText } from "#common/native/message-text.ts"
import type { NativeArguments } from "#desktop/cloud/latex/native-schema.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { kindOf } from "#desktop/local/latex/files/kind.ts"
import { createPathClaims, requireNewPath } from "#desktop/local/latex/files/paths.ts"
import { linesOf, withLineEndsOf } from "#desktop/local/latex/native/lines.ts"
import {
  currentTextFile,
  type Operations,
  plainPath,
  type TextFile,
  textFile,
  type Workspace
} from "#desktop/local/latex/native/workspace.ts"
import type { Draft } from "#desktop/local/latex/proposals/proposals.ts"

export type ProposalOperationName =
  | "replace_latex_range"
  | "replace_latex_match"
  | "replace_latex_matches"
  | "insert_latex_text"
  | "delete_latex_range"
  | "create_latex_file"

export const PROPOSAL_OPERATIONS: Operations<ProposalOperationName, Draft[]> = {
  replace_latex_range: {
    description:
      "Propose to replace `old_text`, which must be copied exactly. " +
      "The offsets count code points, and matter only when that text occurs more than once.",
    run: replaceRange
  },

  replace_latex_match: {
    description: "Propose to replace one match of find_latex_text.",
    run: (workspace, input) => [replaceMatch(workspace, input)]
  },

  replace_latex_matches: {
    description: "Propose to replace several matches of find_latex_text.",
    run: (workspace, { edits, rationale }) => edits.map((edit) => replaceMatch(workspace, { ...edit, rationale }))
  },

  insert_latex_text: {
    description: "Propose to insert whole lines after `after_line`; 0 is the beginning of the file.",
    run(workspace, input) {
      const file = currentTextFile(workspace, input)
      const lines = linesOf(file.text)
      if (input.after_line > lines.count)
        throw new HttpError("invalid", messageText("local.onlyLines", { path: file.path, count: lines.count }))
      if (input.text === "") throw new HttpError("invalid", messageText("local.emptyInsertion"))
      const point = lines.startOf(input.after_line + 1)
      const isAfterOpenLine = point > 0 && file.text[point - 1] !== "\n"
      const inserted = isAfterOpenLine ? `\n${input.text}` : input.text + (input.text.endsWith("\n") ? "" : "\n")
      return [draftOf(file, { from: point, to: point }, inserted, input.rationale)]
    }
  },

  delete_latex_range: {
    description: "Propose to delete `old_text`. It is found as for replace_latex_range.",
    run: (workspace, input) => replaceRange(workspace, { ...input, new_text: "" })
  },

  create_latex_file: {
    description: "Propose a new text file at a path that is free.",
    run({ files, project }, { content, rationale = "", ...input }) {
      const path = requireNewPath(plainPath(input.path))
      if (kindOf(path, Buffer.from(content)) !== "text")
        throw new HttpError("invalid", messageText("local.onlyNewText", { path }))
      createPathClaims(files.list(project.id))({ path, kind: "text" })
      const place = placeOf("", { from: 0, to: 0 })
      return [{ fileID: null, path, expectedVersion: null, rationale, place, newText: content }]
    }
  }
}

function replaceRange(workspace: Workspace, input: NativeArguments<"replace_latex_range">) {
  const file = textFile(workspace, input.path)
  const oldText = file.text.includes(input.old_text) ? input.old_text : withLineEndsOf(file.text, input.old_text)
  const range = findOldText(workspace, file, { ...input, old_text: oldText })
  if (range && oldText.isWellFormed()) return [draftOf(file, range, input.new_text, input.rationale)]
  const { path, version } = file
  const reason = file.text.includes(oldText) ? "local.quoteRepeated" : "local.quoteMissing"
  throw new HttpError("conflict", messageText(reason, { path, version }))
}

function findOldText({ files }: Workspace, file: TextFile, input: NativeArguments<"replace_latex_range">) {
  const { expected_version, start, end, old_text: oldText } = input
  const place = { oldText, anchorBefore: "", anchorAfter: "" }
  if (expected_version === file.version) return locateLatexReview(file.text, { ...place, start, end })
  // The file may have contained this text twice, and the user may have deleted the one that is meant. So it is located
  // by the text around it in the version that the agent has read.
  const earlier = files.earlierText(file.id, expected_version)
  if (earlier?.includes(oldText) && onlyOccurrence(earlier, oldText) === undefined) {
    const intendedRange = locateLatexReview(earlier, { ...place, start, end })
    const [range] = intendedRange ? findPlaces(file.text, [placeOf(earlier, intendedRange)]) : []
    return range && file.text.slice(range.from, range.to) === oldText ? range : undefined
  }
  // The offsets belong to another version, and could match an equal text by chance, so they are ignored.
  return locateLatexReview(file.text, { ...place, start: -1, end: -1 })
}

function replaceMatch({ matches, files, project }: Workspace, input: NativeArguments<"replace_latex_match">) {
  const match = matches.get(input.match_id)
  const file = files.list(project.id).find(({ id }) => id === match?.fileID)
  if (!match || !file) throw new HttpError("not_found", messageText("local.matchGone", { id: input.match_id }))
  const text = files.text(file)
  const [range] = findPlaces(text, [match.place])
  // Fails instead of guessing between equal texts, because the agent can simply search again.
  if (!range || text.slice(range.from, range.to) !== match.place.oldText)
    throw new HttpError("conflict", messageText("local.matchChanged", { id: input.match_id }))
  return draftOf({ ...file, text }, range, input.new_text, input.rationale)
}

function draftOf({ id, path, version, text }: TextFile, range: TextRange, written: string, rationale = ""): Draft {
  const place = placeOf(text, range)
  const newText = withLineEndsOf(text, written)
  if (newText === place.oldText) throw new HttpError("invalid", messageText("local.sameText"))
  if (locateLatexReview(text, place)?.from !== range.from)
    throw new HttpError("conflict", messageText("local.quoteAmbiguous", { path }))
  return { fileID: id, path, expectedVersion: version, rationale, place, newText }
}
