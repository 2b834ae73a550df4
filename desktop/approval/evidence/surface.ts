// Which page or application an action works on, and what that shows at this moment.

import { bundledComputerUsePath, readComputerApproval } from "#desktop/approval/evidence/computer.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import { COMPUTER_USE } from "#desktop/approval/rule/interaction.ts"
import { approvalSensitiveAction } from "#desktop/approval/rule/sensitive.ts"
import { textOf } from "#desktop/cloud/answer.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

/**
 * Reads the page that the session's research browser shows, by the script "approval-surface" in the world where the
 * agent's references to its elements are kept. Nothing when there is no such page.
 */
export type ReadResearchPage = (
  sessionID: string,
  input: ToolOperation["input"]
) => Promise<ApprovalSurface | undefined>

/** `computerUse` is the agent server's entry of that program. */
export async function readSurface(
  sessionID: string,
  operation: ToolOperation,
  computerUse: unknown,
  readPage: ReadResearchPage
): Promise<ApprovalSurface | undefined> {
  const { tool, input } = operation
  if (tool.startsWith(COMPUTER_USE)) {
    const program = bundledComputerUsePath(computerUse)
    return program ? readComputerApproval(program, operation) : undefined
  }
  if (tool !== "quorvel_browser") return undefined
  if (input["action"] === "open" || input["action"] === "download") {
    const address = textOf(input["url"]) ?? ""
    const text = "Navigation or download target from the actual tool input"
    return { kind: "browser", identity: address, title: address, text }
  }
  const surface = await readPage(sessionID, input)
  return surface && { ...surface, risky: isRisky(surface) }
}

const isRisky = ({ dialogs = "", target, sensitiveForm = false }: ApprovalSurface) =>
  approvalSensitiveAction(dialogs) || target?.type === "password" || sensitiveForm
