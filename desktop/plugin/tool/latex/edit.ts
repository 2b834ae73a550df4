// The tool that reads a LaTeX project and proposes edits. Edits wait for the user unless smart approval has accepted
// them.

import * as z from "zod/mini"
import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { LATEX_NATIVE_OPERATIONS, type NativeEffect } from "#common/latex/native-operations.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { readLatexApprovalMode, takeLatexGrant } from "#desktop/cloud/conversation/approval.ts"
import { latexOperationsSchema, type NativeOperation } from "#desktop/cloud/latex/native-schema.ts"
import { rememberProposal } from "#desktop/plugin/tool/latex/decisions.ts"
import { publishChangedPapers } from "#desktop/plugin/tool/latex/publish-changes.ts"
import { askToRead, askToWrite, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

/** The short schema for the model. The full one would make every request larger. */
const shortOperationsSchema: z.ZodMiniType<unknown[]> = z.array(
  z.strictObject({ operation: z.string(), arguments: z.looseObject({}) })
)

/**
 * What the operations do decides the path. The permission is chosen by it, and an automatic
 * approval is looked for only if all are proposals. An answer that isn't pending goes back as it
 * came. A pending one is accepted at once under smart approval or left to the user, and what is
 * still pending then is recorded for the note with the next prompt.
 */
export const latexEdit = tool({
  description: `Reads a LaTeX project, or proposes edits to it. operations is a list of {operation, arguments}: all reads, or all proposals, or one withdrawal. The usual ones (quorvel_latex_tools lists all):
- list_latex_files {}
- read_latex_file {path, start_line?, end_line?}: the text and its version
- find_latex_text {pattern, path?, regex?}: matches, each with a match_id
- read_latex_compile_errors {}
- read_latex_pending_edits {}
- replace_latex_match {match_id, new_text, rationale?}: the surest way to change text
- replace_latex_range {path, expected_version, start, end, old_text, new_text, rationale?}: offsets count code points, and old_text is copied exactly
- insert_latex_text {path, expected_version, after_line, text, rationale?}
- create_latex_file {path, content, rationale?}
Keep each edit small, and write its rationale in the user's language. A proposal stands in the user's editor until it is accepted or rejected: unless the answer has applied true, the file has not changed, so don't say that it has, and don't propose the same again. After an unconfirmed call, read the pending edits first.
active_path is the file meant where an operation names none; by default the one that the user has open.`,
  args: {
    project_id: z.guid(),
    operations: z.pipe(shortOperationsSchema, latexOperationsSchema),
    active_path: z.optional(z.string())
  },

  async ask({ project_id, operations }, scope) {
    const metadata = { project_id, operations }
    if (isAll(operations, "read")) return askToRead("latex:native-read", metadata)
    if (isAll(operations, "withdrawal")) return askToWrite("latex:native-withdraw", metadata)
    // Whatever is neither all reads nor all withdrawals is asked for as a proposal. The token is
    // the request ID, under which takeApproval later looks for the grant.
    const ask = askToWrite("latex:native-propose", { ...metadata, latex_approval_token: scope.requestID })
    // Smart approval accepts the proposal, but only learns of it by this request. So the request must be sent even if
    // the user's rules allow the edit.
    return { ...ask, evenIfAllowed: (await approvalMode(scope)) !== undefined }
  },

  async call({ project_id: projectID, operations, active_path: activePath }, scope) {
    const { client, requestID, options } = scope
    // Stays undefined for reads and withdrawals, and for proposals without a grant. Then
    // acceptBatch isn't called.
    const isStillAllowed = isAll(operations, "proposal") ? await takeApproval(scope) : undefined
    const request = {
      request_id: requestID,
      operations,
      active_path: activePath ?? (await readSelectedPath(scope, projectID))
    }
    const receipt = await client.latexNativeExecute(projectID, request, options)

    const batchID = optionalText(receipt["batch_id"])
    if (receipt["pending"] !== true) return receipt
    // Without a check or a batch ID this is a falsy value, and spreading it below adds nothing.
    const accepted =
      isStillAllowed && batchID && (await acceptBatch(scope, projectID, receipt, batchID, isStillAllowed))
    // The order of the spreads matters: applied is false until acceptBatch says otherwise, and its
    // edits and pending replace those of the receipt. If the acceptance fails, it returns only a
    // message, so the result still says pending.
    const result: JsonRecord = { ...receipt, applied: false, ...accepted }
    // Takes the result, not the receipt, because only edits with the status "pending" are
    // recorded. Of three edits, two accepted and one stale, none is recorded, so the next prompt
    // doesn't report again what this answer already tells.
    await rememberProposal(scope, projectID, result)
    return result
  }
})

const isAll = (operations: NativeOperation[], effect: NativeEffect) =>
  operations.every(({ operation }) => LATEX_NATIVE_OPERATIONS[operation] === effect)

/**
 * Returns undefined unless smart approval has granted this call. Otherwise returns a check whether it is still switched
 * on.
 */
async function takeApproval(scope: ToolScope) {
  // Without a grant for this very request, the proposal waits for the user, even if smart approval
  // is switched on.
  if (!(await takeLatexGrant(scope.client.config.directory, scope.requestID))) return undefined
  const nonce = await approvalMode(scope)
  // Compares with the value read at the start, not just with undefined. If the mode is switched
  // off, or has another nonce by then, the check returns false.
  return nonce === undefined ? undefined : async () => (await approvalMode(scope)) === nonce
}

function approvalMode({ client, context: { sessionID, directory }, options: { userID } }: ToolScope) {
  return readLatexApprovalMode(client.config.directory, { backend: client.backend, userID, sessionID, directory })
}

/**
 * Returns the open file's path only if it belongs to the project being edited. With another
 * project open, the path could name a wrong file here, so the request then has no active path.
 */
async function readSelectedPath({ client, context, options }: ToolScope, projectID: string) {
  const selection = await client.latexSelection(context.sessionID, undefined, options.userID)
  return selection?.projectID === projectID ? selection.path : undefined
}

/**
 * Accepts the proposed batch. It never throws: the batch already exists, and after a failed call the model would
 * propose it again.
 */
async function acceptBatch(
  scope: ToolScope,
  projectID: string,
  receipt: JsonRecord,
  batchID: string,
  isStillAllowed: () => Promise<boolean>
) {
  const { userID: accountID, signal } = scope.options
  // The check goes along as a function, so that the approval can be tested at the time of
  // accepting and not only before the proposal was sent.
  const review = {
    selection: { batchID },
    action: "accept",
    accountID,
    automatic: { signal, allowed: isStillAllowed }
  } as const
  try {
    const outcome = recordOf(await scope.client.reviewLatexEdits(projectID, review))
    // Starts from the receipt's edits and replaces only their status, so their other fields stay
    // in the answer to the model.
    const edits = recordsOf(receipt["edits"]).map((edit) => ({ ...edit, status: statusOf(edit, outcome) }))
    const { errors, stale } = outcome
    // The length is tested because every() is true for an empty list, which would report a change
    // that nobody made.
    const applied = edits.length > 0 && edits.every(({ status }) => status === "accepted")
    publishChangedPapers(scope, recordsOf(outcome["files"]))
    // With two edits accepted and one stale, applied and pending are both false: nothing waits,
    // but the model is told to read the files again. An edit in neither list keeps its earlier
    // status, such as "pending", and keeps the batch pending.
    return {
      applied,
      edits,
      pending: edits.some(({ status }) => status !== "accepted" && status !== "stale"),
      ...(!applied && { message: "部分修改未能应用，请重新读取文件后核对。", errors, stale }),
      ...(applied && outcome["compile_after_apply"] === true && (await compile(scope, projectID, outcome)))
    }
  } catch (error) {
    return { message: `建议已提交，但自动接受未获确认：${reasonOf(error)}。请先查看待审修改，不要重复提交。` }
  }
}

/**
 * An ID in the accepted list wins over one among the stale rows. An edit that the outcome doesn't
 * mention keeps the status from the receipt.
 */
function statusOf({ id, status }: JsonRecord, { accepted, stale }: JsonRecord) {
  if (Array.isArray(accepted) && accepted.includes(id)) return "accepted"
  return recordsOf(stale).some((row) => row["id"] === id) ? "stale" : status
}

/**
 * Catches its own errors. Otherwise a failed compilation would reach the catch in acceptBatch, and
 * the model would hear that the acceptance is unconfirmed although the edits are applied.
 */
async function compile({ client, options }: ToolScope, projectID: string, outcome: JsonRecord) {
  const mainFile = optionalText(outcome["compile_main_file"])
  try {
    const job = await (mainFile
      ? client.compileReviewedLatex(projectID, mainFile)
      : client.ecosystem("latex.compile", { project_id: projectID }, options))
    return { job_id: recordOf(job)["job_id"] }
  } catch (error) {
    return { message: `修改已应用，但未能开始编译：${reasonOf(error)}` }
  }
}

const reasonOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
