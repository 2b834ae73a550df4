// What is known about a pending request. The main process has looked it up itself; nothing is taken from the agent's word.

import type { JsonRecord } from "#common/json.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

export interface ApprovalScope {
  /** The account and its agent server. */
  owner: string
  sessionID: string
  directory: string
}

export interface ApprovalEvidence {
  owner: string
  directory: string
  /** The prompt on behalf of which the agent works; empty when there is none. */
  turnID: string
  request: { id: string; sessionID: string; action: string; resources: readonly string[] }
  /** The user's own words. */
  instruction: string
  operation?: ToolOperation | undefined
  /** The whole file before and after an edit. */
  effect?: { before: string; after: string } | undefined
  /** All files of the operation lie in the session's folder, and none of them is protected. */
  pathsVerified: boolean
  /** The agent's settings name the file, and it follows or runs what they name. */
  isInSettings?: boolean
  terminal?: TerminalEvidence | undefined
  surface?: ApprovalSurface | undefined
  /** By it, the tool for LaTeX proposals finds its grant. */
  grantToken?: string | undefined
}

export interface ToolOperation {
  tool: string
  input: JsonRecord
  /** What the agent last saw of the application that it works on. */
  observation?: string | undefined
}

export interface TerminalEvidence {
  argv: readonly string[]
  verified: true
  configuration: string
}
