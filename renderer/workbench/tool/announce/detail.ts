// Extracts the target and the result of a tool call, which the workbench opens.

import { type JsonRecord, recordOf } from "#common/json.ts"
import { createdResource, payloadOf } from "#renderer/documents/created.ts"
import type { ToolEvent, ToolResultEvent } from "#renderer/platform/event/tool.ts"
import { knowledgeResults } from "#renderer/workbench/tool/announce/knowledge.ts"
import { toolPanel } from "#renderer/workbench/tool/announce/routing.ts"
import { argumentsOf, firstText, isNavigation, isRefusal, operationsOf } from "#renderer/workbench/tool/call.ts"

/**
 * Both forms of a name occur: quorvel_review gives the bare "verify", quorvel_action the prefixed
 * "orrinford.verify". The pattern is anchored at both ends, so "orrinford.translate" or
 * "latex.compile_log" doesn't match.
 */
const LONG_TASKS = /^(latex\.compile|(orrinford\.)?(evaluate|verify|language_check))$/
const FINAL_STATUSES = new Set<unknown>(["completed", "success", "failed", "error", "cancelled", "timeout"])

/** Reads the details that are known from the input while the call is running. */
export function toolProgressDetail(tool: string, input: JsonRecord) {
  const args = argumentsOf(input)
  return {
    ...latexToolTarget(tool, input),
    reviewMonitor: startsEvaluation(operationOf(tool, input)),
    documentID: firstText(args["document_id"]),
    taskID: firstText(args["task_id"])
  } satisfies Partial<ToolEvent>
}

/**
 * Merges what is known about a finished call. For most ids, the resource found by createdResource
 * comes first, then the output's own fields, then the arguments that the model wrote, because the
 * output is closer to what has really happened. The title isn't part of the result, so the caller
 * has to add it.
 */
export function toolResultDetail(tool: string, input: JsonRecord, output: unknown): Omit<ToolResultEvent, "title"> {
  const record = recordOf(output)
  const args = argumentsOf(input)
  const module = toolPanel(tool, input)
  const operation = operationOf(tool, input)
  const { projectID, documentID, docType, renamedFile } = createdResource(operation, output)
  const isLatexEdit = tool === "quorvel_latex_edit"
  const isApplied = record["applied"] === true
  const page = record["pdf_page"]
  // Only the LaTeX branch sets workspaceIntent. For the other modules the key is absent, and the
  // project and path are read directly from the output and the arguments.
  const target =
    module === "latex"
      ? latexToolTarget(tool, input, output)
      : {
          projectID: firstText(projectID, record["project_id"], args["project_id"], args["latex_project_id"]),
          path: firstText(record["path"], args["path"])
        }
  // `generated` needs proof of the new resource: a project id for latex.create, a document id for
  // writing.document_create. Any other operation gives false. `pdfPage` passes only whole numbers
  // from 1, so 0, 2.5 and "3" become undefined.
  return {
    module,
    ...target,
    knowledge: tool === "quorvel_search" ? knowledgeResults(output, input["query"]) : undefined,
    documentID: firstText(documentID, record["document_id"], args["document_id"]),
    docType: tool === "quorvel_ppt_edit" && isApplied ? "deck" : firstText(docType),
    generated: Boolean(
      operation === "latex.create" ? projectID : operation === "writing.document_create" && documentID
    ),
    renamedFile,
    taskID: firstText(record["task_id"], args["task_id"]),
    submitted: isSubmitted(tool, operation, record),
    reviewMonitor: startsEvaluation(operation),
    latexApplied: isLatexEdit && isApplied,
    jobID: isLatexEdit || operation === "latex.compile" ? firstText(record["job_id"]) : undefined,
    pdfPage: isLatexEdit && typeof page === "number" && Number.isInteger(page) && page >= 1 ? page : undefined
  }
}

/** Returns the project and file of a LaTeX call, and how the call affects the project's tab. */
export function latexToolTarget(tool: string, input: JsonRecord, output?: unknown) {
  const args = argumentsOf(input)
  const value = payloadOf(output)
  // The intent decides which operations may supply the path. If one step is goto_latex_input for
  // a.tex and another changes b.tex, the intent is "navigate" and only a.tex is a candidate.
  // Otherwise every step that isn't a read counts, also one with an unknown effect, and the first
  // non-blank path wins.
  const intent = intentOf(tool, input, value)
  // A proposed file doesn't exist yet, so it can't be opened.
  const candidatePaths = operationsOf(input)
    .filter((step) => (intent === "navigate" ? isNavigation(step) : step.effect !== "read"))
    .flatMap((step) => (step.name === "create_latex_file" ? [] : [step.args["path"], step.args["bib_path"]]))
  // A successful import also has the intent "create", so its output is searched for a project in
  // the same way as that of latex.create.
  const created = createdResource(intent === "create" ? "latex.create" : undefined, output)
  // A refusal removes only the intent. The project and the path stay, so the call can still be
  // linked to its target.
  return {
    workspaceIntent: isRefusal(value) ? undefined : intent,
    projectID: firstText(created.projectID, args["project_id"], args["latex_project_id"]),
    path: firstText(value["path"], ...candidatePaths, input["active_path"], args["path"])
  }
}

/**
 * The order of the checks sets the priority: creation, direct writes, navigation, proposals. An
 * edit call with one proposal and one navigation step therefore counts as "navigate". An import is
 * a creation only if its output says `imported: true`.
 */
function intentOf(tool: string, input: JsonRecord, value: JsonRecord): ToolEvent["workspaceIntent"] {
  const operation = operationOf(tool, input)
  if (operation === "latex.create" || (tool === "quorvel_latex_import" && value["imported"] === true)) return "create"
  if (operation === "latex.write" || operation === "latex.create_file") return "edit"
  const steps = tool === "quorvel_latex_edit" ? operationsOf(input) : []
  if (steps.some(isNavigation)) return "navigate"
  return steps.some(({ effect }) => effect === "proposal") ? "edit" : undefined
}

/**
 * Gives dedicated tools the name of the matching capability, so that quorvel_latex_create and a
 * quorvel_action named "latex.create" take the same path in all later checks. Tools without such a
 * name give undefined.
 */
function operationOf(tool: string, input: JsonRecord) {
  if (tool === "quorvel_lambrek_create") return "writing.document_create"
  if (tool === "quorvel_latex_create") return "latex.create"
  if (tool === "quorvel_action") return firstText(input["name"])
  return tool === "quorvel_review" ? firstText(input["operation"]) : undefined
}

const startsEvaluation = (operation: string | undefined) =>
  operation === "evaluate" || operation === "orrinford.evaluate"

/**
 * The writing agent must report "submitted" together with a task id. For the long tasks an id is
 * enough as long as the status isn't final: latex.compile with a job_id and no status counts as
 * submitted, but with "completed" it doesn't.
 */
function isSubmitted(tool: string, operation: string | undefined, { status, task_id, job_id, id }: JsonRecord) {
  if (tool === "quorvel_writing_agent") return status === "submitted" && firstText(task_id) !== undefined
  return LONG_TASKS.test(operation ?? "") && Boolean(task_id ?? job_id ?? id) && !FINAL_STATUSES.has(status)
}
