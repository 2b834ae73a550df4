// Which page or application an action works on, and what that shows at this moment.

import { textOf } from "#desktop/cloud/answer.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"
import { COMPUTER_USE } from "../rule/interaction.ts"
import { approvalSensitiveAction } from "../rule/sensitive.ts"
import { bundledComputerUsePath, readComputerApproval } from "./computer.ts"
import type { ToolOperation } from "./evidence.ts"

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
