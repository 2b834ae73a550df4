// Reads the page or the application that an action works on.

import { textOf } from "#common/json.ts"
import { bundledComputerUsePath, readComputerApproval } from "#desktop/approval/evidence/computer.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import { approvalSensitiveAction, COMPUTER_USE } from "#desktop/approval/rule/interaction.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

/**
 * Reads the page that the session's research browser shows, or returns undefined if there is none. It uses the script
 * "approval-surface" in the isolated world that holds the agent's references to elements.
 */
export type ReadResearchPage = (
  sessionID: string,
  input: ToolOperation["input"]
) => Promise<ApprovalSurface | undefined>

/**
 * Returns the current state of the page or application. `computerUse` is the agent server's settings entry for the
 * program that controls applications.
 */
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
    const address = textOf(input["url"])
    const text = "Navigation or download target from the actual tool input"
    return { kind: "browser", identity: address, title: address, text }
  }
  const surface = await readPage(sessionID, input)
  return surface && { ...surface, risky: isRisky(surface) }
}

const isRisky = ({ dialogs = "", target, sensitiveForm = false }: ApprovalSurface) =>
  approvalSensitiveAction(dialogs) || target?.type === "password" || sensitiveForm
