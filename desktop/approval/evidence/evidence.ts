// The evidence about a pending request. The main process collects it itself, and doesn't trust the agent's description.

import type { JsonRecord } from "#common/json.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

export interface ApprovalScope {
  /** Identifies the account and its agent server. */
  owner: string
  sessionID: string
  directory: string
}

export interface ApprovalEvidence {
  owner: string
  directory: string
  /** The id of the prompt that the agent is working on, or "" if there is none. */
  turnID: string
  request: { id: string; sessionID: string; action: string; resources: readonly string[] }
  /** The text that the user has written. */
  instruction: string
  operation?: ToolOperation | undefined
  /** The complete file before and after an edit. */
  effect?: { before: string; after: string } | undefined
  /** Whether all files of the operation are inside the session's folder and not protected. */
  pathsVerified: boolean
  /**
   * Whether the agent's settings refer to the file, for example as instructions or as a plugin. Changing it would
   * change the agent.
   */
  isInSettings?: boolean
  terminal?: TerminalEvidence | undefined
  surface?: ApprovalSurface | undefined
  /** The token by which the tool for LaTeX edits finds its grant. */
  grantToken?: string | undefined
}

export interface ToolOperation {
  tool: string
  input: JsonRecord
  /** The last state that the agent has seen of the application. */
  observation?: string | undefined
}

export interface TerminalEvidence {
  argv: readonly string[]
  verified: true
  configuration: string
}
