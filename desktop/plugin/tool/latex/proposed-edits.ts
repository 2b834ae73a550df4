// The edits that the agent has proposed: found in its messages, read and withdrawn at the service.

import { randomUUID } from "node:crypto"
import { type JsonRecord, optionalText, parseJson, recordOf, textOf } from "#common/json.ts"
import type { Part } from "#common/records/message.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { NativeOperation } from "#desktop/cloud/latex/native-schema.ts"
import type { ProposedEdit } from "#desktop/cloud/latex/reverted-edits.ts"

/** The user waits for the answers, with a prompt or an undo. */
export const TIMEOUT_MS = 3000
/** The service's limit for one operation. */
const MAX_IDS = 8

/** Returns the edits that were pending when the tool call ended. */
export function proposalsIn(part: Part): ProposedEdit[] {
  if (part.type !== "tool" || !part.tool.startsWith("quorvel_") || part.state.status !== "completed") return []
  const { input, output } = part.state
  const projectID = optionalText(input["project_id"]) ?? optionalText(recordOf(input["parameters"])["project_id"])
  return projectID === undefined ? [] : pendingIn(recordOf(parseJson(output)), projectID)
}

export function pendingIn(receipt: JsonRecord, projectID: string): ProposedEdit[] {
  const batchID = textOf(receipt["batch_id"])
  const pending = recordsOf(receipt["edits"]).filter(({ status }) => status === "pending")
  return pending.map(({ id }) => ({ id: String(id), batchID, projectID }))
}

export async function readEdits(client: QuorvelClient, options: CallOptions, edits: readonly ProposedEdit[]) {
  const answers = await operate(client, options, edits, (edit_ids) => ({
    operation: "read_latex_pending_edits",
    arguments: { edit_ids, include_resolved: true }
  }))
  return answers.flatMap(({ edit_ids, answer }) => {
    // The project may have been deleted.
    if (answer["ok"] !== true) return edit_ids.map((id): JsonRecord => ({ id, status: "unknown" }))
    return recordsOf(answer["results"]).flatMap(({ result }) => recordsOf(recordOf(result)["edits"]))
  })
}

/** Has no effect on those that the user has decided. */
export const withdrawEdits = (client: QuorvelClient, options: CallOptions, edits: readonly ProposedEdit[]) =>
  operate(client, options, edits, (edit_ids) => ({
    operation: "withdraw_latex_pending_edits",
    arguments: { edit_ids }
  }))

/** Runs an operation for all edits, in as many requests as it needs. */
function operate(
  client: QuorvelClient,
  options: CallOptions,
  edits: readonly ProposedEdit[],
  operationFor: (edit_ids: string[]) => NativeOperation
) {
  const requests = [...Map.groupBy(edits, ({ projectID }) => projectID)].flatMap(([projectID, ofProject]) =>
    Array.from({ length: Math.ceil(ofProject.length / MAX_IDS) }, async (_, index) => {
      const edit_ids = ofProject.slice(index * MAX_IDS, (index + 1) * MAX_IDS).map(({ id }) => id)
      const request = { request_id: randomUUID(), operations: [operationFor(edit_ids)] }
      return { edit_ids, answer: await client.latexNativeExecute(projectID, request, options) }
    })
  )
  return Promise.all(requests)
}
