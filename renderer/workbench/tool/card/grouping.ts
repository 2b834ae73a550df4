// Decides which calls are combined in one row: successive ones of the same kind for the same document.

import { type JsonRecord, recordOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import {
  firstText,
  latexKindOf,
  type Operation,
  type OperationsKind,
  operationsOf
} from "#renderer/workbench/tool/call.ts"
import { type Label, rowOf } from "#renderer/workbench/tool/label.ts"
import { CAPABILITY_LABELS } from "#renderer/workbench/tool/title/capabilities.ts"
import { LATEX_KIND_LABELS, TOOL_LABELS } from "#renderer/workbench/tool/title/tools.ts"

interface DocumentToolGroup {
  /**
   * Successive calls with equal keys share a row. Where the key has several parts it's a JSON
   * array, so that their boundaries stay distinct.
   */
  key: string
  label: Label
  /** Whether the calls propose edits. */
  suggestion?: boolean
}

interface Editor {
  /** The input field with the document's id. */
  idField: string
  /**
   * Must be called with at least one operation. For an empty list `every` is true, and wordKindOf
   * would answer "search". editorGroup rules this out beforehand.
   */
  kindOf(operations: readonly Operation[]): OperationsKind
  labels: Record<OperationsKind, Label>
}

const EDITORS: Record<string, Editor> = {
  quorvel_latex_edit: { idField: "project_id", kindOf: latexKindOf, labels: LATEX_KIND_LABELS },
  quorvel_word_edit: {
    idField: "document_id",
    kindOf: wordKindOf,
    labels: {
      ...LATEX_KIND_LABELS,
      search: ["Search Lambrek document", "搜索Lambrek文稿", "搜尋Lambrek文稿"],
      read: ["Read Lambrek document", "读取Lambrek文稿", "讀取Lambrek文稿"],
      other: ["Lambrek document operation", "Lambrek文稿操作", "Lambrek文稿操作"]
    }
  }
}

/**
 * Names containing "image" are rejected first. After that any "latex." name is accepted, but a
 * "writing." name has to match to its end: "writing.documents" is grouped,
 * "writing.document_create" isn't.
 */
const GROUPED_CAPABILITIES = /^(?!.*image)(latex\.|writing\.(documents?|versions|pending|review|export_\w+)$)/
const GROUPED_TOOLS = /^quorvel_(latex|lambrek|word)_(current|tools|create)$/

/**
 * Undefined means that the call isn't grouped. For the tools in GROUPED_TOOLS the key is the name
 * alone, so their input doesn't separate them.
 */
export function documentToolGroup({ tool, state }: ToolPart): DocumentToolGroup | undefined {
  const editor = rowOf(EDITORS, tool)
  if (editor) return editorGroup(tool, editor, state.input)
  if (tool === "quorvel_action" || tool === "quorvel_export") return capabilityGroup(state.input)
  const label = GROUPED_TOOLS.test(tool) ? rowOf(TOOL_LABELS, tool) : undefined
  return label && { key: tool, label }
}

function editorGroup(tool: string, editor: Editor, input: JsonRecord) {
  const target = firstText(input[editor.idField])
  const operations = operationsOf(input)
  const names = operations.map(({ name }) => name)
  // Without a target, or with an operation that has no name, it can't be said what the call has in
  // common with its neighbours.
  if (!target || names.length === 0 || names.includes("")) return undefined
  const kind = editor.kindOf(operations)
  // Two calls that only propose edits to project "p" both end in "p" and "proposal", so they match
  // even if their operations differ. For "other" the names themselves are compared, including
  // their order.
  const key = JSON.stringify([tool, target, kind === "other" ? names.join() : kind])
  return { key, label: editor.labels[kind], suggestion: kind === "proposal" }
}

function capabilityGroup({ name, parameters }: JsonRecord) {
  const label = GROUPED_CAPABILITIES.test(firstText(name) ?? "") ? rowOf(CAPABILITY_LABELS, name) : undefined
  if (!label) return undefined
  const { project_id, document_id } = recordOf(parameters)
  // A missing id is written as null, so calls of one capability that both lack the ids get the
  // same key.
  return { key: JSON.stringify([name, project_id, document_id]), label }
}

/** This tool was removed and has no table of operations any more, so their kind is derived from the names. */
function wordKindOf(operations: readonly Operation[]): OperationsKind {
  // The narrower pattern has to be tested first, because the second one also accepts find_ and
  // search_. A find_ with a read_ gives "read", and a read_ with an insert_ gives "other".
  const all = (verbs: RegExp) => operations.every(({ name }) => verbs.test(name))
  if (all(/^(find|search)_/)) return "search"
  if (all(/^(find|search|read|list|get|view)_/)) return "read"
  return all(/^(insert|append|replace|update|set|delete|move|format)_/) ? "proposal" : "other"
}
