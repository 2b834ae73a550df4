// The rules that run before the model. They never approve a request: they leave it to the user or pass it on to the
// model.

import { messageText } from "#common/native/message-text.ts"
import { isApprovalProtectedPath, isUsedAutomatically } from "#common/safety/protected-file.ts"
import { type ApprovalDecision, approvalFallback } from "#desktop/approval/decision.ts"
import type { ApprovalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { approvalInteraction } from "#desktop/approval/rule/interaction.ts"

const MAX_INSTRUCTION_LENGTH = 6000
const MAX_RESOURCES = 10
const MAX_RESOURCE_LENGTH = 2000
const MAX_EFFECT_LENGTH = 6000

/** Returns undefined if the model may decide. */
export function approvalGate(evidence: ApprovalEvidence): ApprovalDecision | undefined {
  const reason = reasonToAsk(evidence)
  return reason === undefined ? undefined : approvalFallback(evidence.request.id, reason)
}

/** Returns everything that is sent to the model, except the image. */
export function evidenceForModel({
  request,
  directory,
  effect,
  operation,
  terminal,
  surface,
  instruction
}: ApprovalEvidence) {
  const { id: requestID, action, resources } = request
  // The empty object only makes destructuring possible when there is no surface. Below, `surface
  // && visible` turns it back into undefined, so the serialized evidence has no empty surface in
  // it.
  const { image: _, ...visible } = surface ?? {}
  return {
    requestID,
    action,
    resources,
    directory,
    effect,
    operation,
    terminal,
    surface: surface && visible,
    user_instruction: instruction
  }
}

/**
 * Returns the first reason to ask the user, or undefined if there is none. The checks of ids, size
 * and credentials come first and hold for all actions; the rules of the single actions follow.
 */
function reasonToAsk(evidence: ApprovalEvidence) {
  const { request, directory, instruction, operation, effect, terminal } = evidence
  const { id, sessionID, action, resources } = request
  if (!isIdentifier(id) || !isIdentifier(sessionID)) return messageText("approval.unidentified")

  const isDescribed = instruction.trim() !== "" && instruction.length <= MAX_INSTRUCTION_LENGTH
  // An empty list has to be refused here, since `every` below is true for it.
  const isListed = resources.length > 0 && resources.length <= MAX_RESOURCES
  if (!directory || !isDescribed || !isListed || !resources.every(isResource)) return messageText("approval.incomplete")
  // Searches the serialized evidence, so that a member's name and its value are seen together: the
  // input `{"password":"x"}` is found, though neither string would match alone.
  if (holdsCredential(JSON.stringify(evidenceForModel(evidence))) || resources.some(isApprovalProtectedPath))
    return messageText("approval.credentials")

  switch (action) {
    case "glob":
    case "grep":
    case "list":
      return messageText("approval.manyFiles")
    case "read":
      return evidence.pathsVerified ? undefined : messageText("approval.uncertainFile")
    case "edit":
    case "write":
      // Comes before the check of the path, so such a file is left to the user even if its path
      // was verified.
      if (evidence.isInSettings || resources.some(isUsedAutomatically)) return messageText("approval.actingFile")
      if (!evidence.pathsVerified) return messageText("approval.uncertainFile")
      // Without an effect there is nothing to measure, so the user is asked with the same message
      // as for a long one. The old and the new text count together.
      return effect && effect.before.length + effect.after.length <= MAX_EFFECT_LENGTH
        ? undefined
        : messageText("approval.largeChange")
    case "bash": {
      // `pwd` passes without a verified terminal, but only as the sole resource and without an
      // operation.
      const isHarmless = !operation && resources.length === 1 && resources[0] === "pwd"
      return terminal?.verified || isHarmless ? undefined : messageText("approval.command")
    }
  }
  if (action === "quorvel_browser" || action.startsWith("open-computer-use_")) return approvalInteraction(evidence)
  // Actions without a rule of their own end here, so a new tool is left to the user until it gets
  // one.
  return messageText("approval.consequences")
}

export const isIdentifier = (value: unknown): value is string =>
  typeof value === "string" && /^[\w-]{1,128}$/.test(value)

const isResource = (resource: string) => resource !== "" && resource.length <= MAX_RESOURCE_LENGTH

/** Allows quotes between the name and the value, including those of JSON inside JSON. */
const CREDENTIAL =
  /(?<![a-z\d])sk-[\w-]{12}|-----BEGIN [A-Z ]*PRIVATE KEY|(password|api[_ -]?key|access[_ -]?token|密码|口令)(["'`\s]|\\[nrt]?)*[:=：]\s*\S/i

const holdsCredential = (text: string) => CREDENTIAL.test(text)
