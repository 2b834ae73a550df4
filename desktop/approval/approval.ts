// Smart approval in one window. Each session for which it is switched on has a reviewer.

import { isAbsolute } from "node:path"
import type { ApprovalState } from "#common/bridge/approval.ts"
import { recordOf } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { approvalFallback } from "#desktop/approval/decision.ts"
import type { ApprovalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { readEvidence } from "#desktop/approval/evidence/read.ts"
import type { ReadResearchPage } from "#desktop/approval/evidence/surface.ts"
import { enableLatexApprovalMode, grantLatexApproval } from "#desktop/approval/latex-grant.ts"
import { reviewPermission } from "#desktop/approval/model.ts"
import { createApprovalReviewer } from "#desktop/approval/reviewer.ts"
import { approvalGate, isIdentifier } from "#desktop/approval/rule/gate.ts"
import { productApproval } from "#desktop/approval/rule/product.ts"
import { type AgentServerInput, createAgentServer } from "#desktop/approval/server.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"

export type NativeApproval = ReturnType<typeof createNativeApproval>

interface NativeApprovalInput extends AgentServerInput {
  client: QuorvelClient
  readPage: ReadResearchPage
  /** Keys of requests that were sent to a model or cost money. All windows share them, so that none is repeated. */
  claims: Set<string>
}

/**
 * At this limit new claims are refused. Dropping old keys instead would allow a request to be sent
 * or an image to be paid for again.
 */
const MAX_CLAIMS = 1000
const MAX_PATH_LENGTH = 4096

/**
 * Keeps one reviewer for each session and directory and gives it its callbacks. `automatic` only
 * checks, `authorize` uses up a claim or grants the edit, and `review` asks the model.
 */
export function createNativeApproval({ client, readPage, claims, ...input }: NativeApprovalInput) {
  const server = createAgentServer(input)
  const reviewers = new Map<string, ReturnType<typeof createApprovalReviewer>>()
  const authDirectory = client.config.directory

  function reviewerOf(sessionID: string, directory: string) {
    // Types aren't checked at run time, so the scope is tested here before it becomes a key or
    // reaches the agent server.
    const isValidDirectory = typeof directory === "string" && isAbsolute(directory) && !directory.includes("\0")
    if (!isIdentifier(sessionID) || !isValidDirectory || directory.length > MAX_PATH_LENGTH)
      throw new Error("Invalid approval scope")
    // As JSON, the two parts can't run together: ["a", "/b"] never gives the same key as another
    // pair.
    const key = JSON.stringify([sessionID, directory])
    const reviewer = reviewers.get(key) ?? createReviewer(sessionID, directory)
    reviewers.set(key, reviewer)
    return reviewer
  }

  const createReviewer = (sessionID: string, directory: string) =>
    createApprovalReviewer({
      enable: (signal) => enable(sessionID, directory, signal),
      pendingIDs: async (scope, signal) => (await server.waiting(scope, signal)).map(({ id }) => id),
      read: (scope, requestID, signal) => readEvidence(server, readPage, scope, requestID, signal),
      automatic,
      authorize,
      review,
      // Everything except `deny` is sent as a one-time approval, so an `ask_user` decision must
      // not be passed here.
      reply: (scope, { requestID, decision, reason }, signal) =>
        server.reply(
          scope,
          requestID,
          decision === "deny" ? { reply: "reject", message: reason } : { reply: "once" },
          signal
        )
    })

  // Runs when the mode is switched on. It fails unless the session belongs to the directory, is
  // the user's own and has an account, and it returns the scope together with the way to switch
  // the mode off again.
  async function enable(sessionID: string, directory: string, signal: AbortSignal) {
    const { owner, backend, userID } = await server.authority(signal)
    const scope = { owner, sessionID, directory }
    const session = await server.call(scope, signal, (agent) => agent.session.get({ sessionID }))
    if (session.directory !== directory) throw new Error("Approval location mismatch")
    // In a subagent's session, the instruction comes from another agent and not from the user.
    if (session.parentID) throw new Error("Approval session unavailable")
    if (!userID) throw new Error("Approval account changed")
    return { scope, disable: await enableLatexApprovalMode(authDirectory, { backend, userID, sessionID, directory }) }
  }

  // Approves known product actions without a model. Undefined means that this way doesn't apply.
  // Nothing is claimed or granted yet; that is left to `authorize`.
  async function automatic(evidence: ApprovalEvidence, signal: AbortSignal) {
    const { request, grantToken } = evidence
    const candidate = productApproval(evidence)
    if (!candidate) return undefined
    const { kind, projectID } = candidate
    // `authorize` needs the token to grant the edit, so without one there is no automatic
    // approval.
    if (kind === "latex" && !grantToken) return undefined
    if (kind === "image" && !canClaim(imageClaim(evidence))) return undefined
    // Only the project selected for this session may be read or imported into. The selection is
    // fetched for the current account each time, as both can change between requests.
    if (kind === "project-read" || kind === "import") {
      const { userID } = await client.status()
      const selection = await client.latexSelection(request.sessionID, undefined, userID)
      if (selection?.projectID !== projectID) return undefined
    }
    // The mode may have been switched off during the calls above, and then no approval may be
    // returned.
    signal.throwIfAborted()
    return { requestID: request.id, decision: "approve_once" as const, reason: messageText("approval.switchedOn") }
  }

  async function authorize(evidence: ApprovalEvidence, signal: AbortSignal) {
    const kind = productApproval(evidence)?.kind
    // `automatic` only looked whether the claim was free. It is taken here, so of two identical
    // image requests that both passed that check, the second fails.
    if (kind === "image" && !claim(imageClaim(evidence))) throw new Error("本轮已提交相同的生图请求，请先核对回执")
    return kind === "latex" ? grantLatexApproval(authDirectory, evidence.grantToken ?? "", signal) : undefined
  }

  async function review(evidence: ApprovalEvidence, signal: AbortSignal) {
    const { owner, request } = evidence
    // The local rules come first. A request that they decide is neither claimed nor sent to the
    // gateway.
    const gateDecision = approvalGate(evidence)
    if (gateDecision) return gateDecision
    const { gateway } = client.config
    if (!gateway) return approvalFallback(request.id, messageText("approval.noGateway"))
    const key = JSON.stringify([owner, request.sessionID, request.id])
    // The request was already sent, perhaps from another window that shares the claims, so there
    // is no second decision here.
    if (claims.has(key)) return undefined
    // Claiming before the call means that a failed or cancelled review isn't sent again. Since the
    // key was just found to be free, this throws only when the limit is reached.
    if (!claim(key)) throw new Error("Permission already claimed or review limit reached")
    return reviewPermission(client, gateway, evidence, signal)
  }

  const canClaim = (key: string) => !claims.has(key) && claims.size < MAX_CLAIMS
  // There is no `await` between the check and the entry, so two callers can't both get the same
  // key.
  function claim(key: string) {
    if (!canClaim(key)) return false
    claims.add(key)
    return true
  }

  return {
    // Being async, it turns an invalid scope into a rejected promise and not a thrown error.
    state: async (sessionID: string, directory: string): Promise<ApprovalState> =>
      reviewerOf(sessionID, directory).state(),
    async setMode(sessionID: string, directory: string, enabled: boolean) {
      if (typeof enabled !== "boolean") throw new Error("Invalid approval mode")
      return reviewerOf(sessionID, directory).setMode(enabled)
    },
    async review(sessionID: string, directory: string, requestID: string) {
      if (!isIdentifier(requestID)) throw new Error("Invalid permission id")
      return reviewerOf(sessionID, directory).review(requestID)
    },
    /** Switches smart approval off for all sessions, and cancels running reviews. */
    clear: () => Promise.all([...reviewers.values()].map((reviewer) => reviewer.setMode(false)))
  }
}

/** Identifies an image by its description, so that the agent can't generate the same one repeatedly in a turn. */
function imageClaim({ owner, request, turnID, operation }: ApprovalEvidence) {
  const { prompt } = recordOf(operation?.input["parameters"])
  // Surrounding spaces don't make a new image: " cat " and "cat" give the same key. The turn is
  // part of it, so the user can ask for the same image again later.
  return JSON.stringify(["product-image", owner, request.sessionID, turnID, String(prompt ?? "").trim()])
}
