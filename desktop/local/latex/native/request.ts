// Runs a request of the agent, which contains read operations, a batch of proposals, or a withdrawal.

import { createHash } from "node:crypto"
import type { NativeOperationName } from "#common/latex/native-operations.ts"
import { messageText } from "#common/native/message-text.ts"
import type { NativeArguments, NativeOperation } from "#desktop/cloud/latex/native-schema.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import { createPathClaims } from "#desktop/local/latex/files/paths.ts"
import { PROPOSAL_OPERATIONS, type ProposalOperationName } from "#desktop/local/latex/native/proposal-operations.ts"
import { READ_OPERATIONS, type ReadOperationName } from "#desktop/local/latex/native/read-operations.ts"
import type { Operations, Workspace } from "#desktop/local/latex/native/workspace.ts"
import { overlaps } from "#desktop/local/latex/proposals/accept.ts"
import type { Draft, Proposal } from "#desktop/local/latex/proposals/proposals.ts"

const WITHDRAWAL = "withdraw_latex_pending_edits"

export const CATALOG = Object.entries({
  ...READ_OPERATIONS,
  ...PROPOSAL_OPERATIONS,
  [WITHDRAWAL]: { description: "Take back proposals that the user has not decided yet." }
}).map(([name, { description }]) => ({ name, description }))

/** All operations are of the same kind, which the request's schema has checked. */
export async function execute(workspace: Workspace, requestID: string, operations: readonly NativeOperation[]) {
  const [first] = operations
  if (first?.operation === WITHDRAWAL) return withdraw(workspace, first.arguments)
  if (operations.every((operation) => isIn(READ_OPERATIONS, operation))) return readAll(workspace, operations)
  if (operations.every((operation) => isIn(PROPOSAL_OPERATIONS, operation)))
    return propose(workspace, requestID, operations)
  throw new HttpError("unavailable", messageText("local.noOperation"))
}

/** Converts an expected error to a response, so that the model can read it. Rethrows all others. */
export function refusalOf(error: unknown) {
  const refusal = error instanceof HttpError ? error : storageFailure(error)
  if (!refusal) throw error
  return { ok: false, code: refusal.code, message: refusal.message }
}

const isIn = <Name extends NativeOperationName>(
  table: Operations<Name, unknown>,
  call: NativeOperation
): call is NativeOperation & NativeOperation<Name> => call.operation in table

const run = <Name extends NativeOperationName, Result>(
  table: Operations<Name, Result>,
  workspace: Workspace,
  call: NativeOperation<Name>
) => table[call.operation].run(workspace, call.arguments)

/** Runs all operations, even if some of them fail. */
async function readAll(workspace: Workspace, operations: readonly NativeOperation<ReadOperationName>[]) {
  const results: { operation: ReadOperationName; result: object }[] = []
  for (const call of operations) {
    const attempt = async () => run(READ_OPERATIONS, workspace, call)
    results.push({ operation: call.operation, result: await attempt().catch(refusalOf) })
  }
  const [first] = results
  if (results.every(({ result }) => "ok" in result)) return first?.result
  // The workbench reads the PDF page to show from the top level of the response.
  const shown = results.findLast(({ result }) => "pdf_page" in result)?.result
  return { ok: true, results, ...shown }
}

/** Stores all proposals, or none if one of them is invalid. A repeated request returns the stored ones. */
function propose(
  workspace: Workspace,
  requestID: string,
  operations: readonly NativeOperation<ProposalOperationName>[]
) {
  const { proposals, project } = workspace
  const batchID = `native-${requestID}`
  const requestHash = createHash("sha256").update(JSON.stringify(operations)).digest("hex")
  const earlier = proposals.selected(project.id, { batch_id: batchID })
  if (earlier.some((proposal) => proposal.requestHash !== requestHash))
    throw new HttpError("conflict", messageText("local.batchReused"))
  if (earlier.length > 0) return { ...receiptOf(batchID, earlier), replayed: true }

  const drafts = operations.flatMap((call) => run(PROPOSAL_OPERATIONS, workspace, call))
  requireDisjoint(drafts)
  return { ...receiptOf(batchID, proposals.add(project.id, { batchID, requestHash }, drafts)), replayed: false }
}

function requireDisjoint(drafts: readonly Draft[]) {
  const claim = createPathClaims([])
  const rangeOf = ({ place }: Draft) => ({ from: place.start, to: place.end })
  for (const [index, draft] of drafts.entries()) {
    const { fileID, path } = draft
    if (fileID === null) claim({ path, kind: "text" })
    if (drafts.slice(0, index).some((other) => other.fileID === fileID && overlaps(rangeOf(other), rangeOf(draft))))
      throw new HttpError("invalid", messageText("local.editsOverlap", { path }))
  }
}

const receiptOf = (batchID: string, batch: readonly Proposal[]) => ({
  ok: true,
  batch_id: batchID,
  pending: batch.some(({ status }) => status === "pending"),
  // The file that the client opens. A proposed new file can't be opened yet.
  path: batch.find(({ fileID }) => fileID !== null)?.path,
  edits: batch.map(({ id, path, status }) => ({ id, path, status }))
})

function withdraw({ proposals, project }: Workspace, { batch_id, edit_ids = [] }: NativeArguments<typeof WITHDRAWAL>) {
  const selected = proposals.selected(project.id, batch_id === undefined ? { edit_ids } : { batch_id })
  if (selected.length === 0) throw new HttpError("not_found", messageText("local.noBatch"))
  const pending = selected.filter(({ status }) => status === "pending")
  proposals.resolve(pending, "withdrawn")
  return { ok: true, withdrawn_count: pending.length }
}
