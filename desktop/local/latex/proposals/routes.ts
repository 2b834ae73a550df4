import * as z from "zod/mini"
import type { PendingAction, PendingBatch, ReviewOutcome } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { route } from "#desktop/local/http/route.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { PROJECT } from "#desktop/local/latex/projects/routes.ts"
import { acceptProposals } from "#desktop/local/latex/proposals/accept.ts"
import type { Proposal, Selection } from "#desktop/local/latex/proposals/proposals.ts"

const PENDING = `${PROJECT}/pending-edits` as const
const GONE = messageText("local.editGone")

const Decision = z.union([
  z.strictObject({ batch_id: z.string() }),
  z.strictObject({ edit_ids: z.array(z.string()).check(z.minLength(1)) })
])

export function proposalRoutes(latex: Latex) {
  const { projects, proposals } = latex

  /**
   * Returns the selected proposals that are pending. Others were decided in another window or withdrawn by the agent.
   */
  function findPending(projectID: string, selection: Selection) {
    const chosen = proposals.selected(projectID, selection).filter(({ status }) => status === "pending")
    const requestedCount = "edit_ids" in selection ? new Set(selection.edit_ids).size : 1
    return { chosen, errors: chosen.length < requestedCount ? [GONE] : [] }
  }

  return [
    route("GET", PENDING, ({ params }) => {
      // Proposals for a deleted file are hidden until it is restored.
      const pending = proposals.pending(projects.get(params.id).id).filter(({ isFileTrashed }) => !isFileTrashed)
      return { batches: [...Map.groupBy(pending, ({ batchID }) => batchID)].map(batchRecord) }
    }),

    route("POST", `${PENDING}/accept`, async ({ params, json }): Promise<ReviewOutcome> => {
      const selection = await json(Decision)
      const project = projects.get(params.id)
      const { chosen, errors } = findPending(project.id, selection)
      const outcome = acceptProposals(latex, project.id, chosen)
      const compile = { compile_after_apply: outcome.accepted.length > 0, compile_main_file: project.mainFile }
      return { ...outcome, rejected: [], errors, ...compile }
    }),

    route("POST", `${PENDING}/reject`, async ({ params, json }): Promise<ReviewOutcome> => {
      const selection = await json(Decision)
      const { chosen, errors } = findPending(projects.get(params.id).id, selection)
      proposals.resolve(chosen, "rejected")
      const rejected = chosen.map(({ id }) => id)
      return { accepted: [], rejected, errors, stale: [], files: [], compile_after_apply: false }
    })
  ]
}

function batchRecord([batchID, proposals]: [string, Proposal[]]): PendingBatch {
  // The batch has a rationale only if all its proposals have the same one.
  const [rationale = "", ...others] = new Set(proposals.flatMap(({ rationale }) => rationale || []))
  return { batch_id: batchID, rationale: others.length > 0 ? "" : rationale, actions: proposals.map(actionRecord) }
}

function actionRecord({
  id,
  path,
  fileID,
  status,
  rationale,
  place,
  newText,
  expectedVersion
}: Proposal): PendingAction {
  const action = { id, latex_file_path: path, status, applied: false, rationale }
  if (fileID === null) return { ...action, kind: "create_latex_file", content: newText }
  return {
    ...action,
    kind: "replace_latex_range",
    start: place.start,
    end: place.end,
    old_text: place.oldText,
    new_text: newText,
    anchor_before: place.anchorBefore,
    anchor_after: place.anchorAfter,
    expected_version: expectedVersion
  }
}
