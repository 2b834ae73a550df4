// The files through which smart approval tells the plugin that an edit may be accepted without asking the user.

import { rm } from "node:fs/promises"
import { join, normalize } from "node:path"
import { isUUID, optionalText } from "#common/json.ts"
import { isPositiveInteger } from "#desktop/cloud/answer.ts"
import { type Conversation, keyedPath, readRecord } from "#desktop/cloud/conversation/record.ts"
import { isRunning } from "#desktop/cloud/lock.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"

export interface ApprovalScope extends Conversation {
  backend: string
  /** The session's project folder. */
  directory: string
}

export function modePath(authDirectory: string, { backend, userID, sessionID, directory }: ApprovalScope) {
  const folder = process.platform === "win32" ? normalize(directory).toLowerCase() : normalize(directory)
  return `${keyedPath(authDirectory, "latex-approval-mode", [backend, userID, sessionID, folder])}.json`
}

/** Returns the nonce of the approval mode while it is on. A file whose process has ended counts as off. */
export async function readLatexApprovalMode(authDirectory: string, scope: ApprovalScope) {
  const record = await readRecord(modePath(authDirectory, scope)).catch((error: unknown) =>
    console.warn("The approval mode could not be read", error)
  )
  const { pid, nonce } = record ?? {}
  return isPositiveInteger(pid) && isRunning(pid) ? optionalText(nonce) : undefined
}

export function grantPath(authDirectory: string, token: string) {
  if (!isUUID(token)) throw new Error("无效的 LaTeX 审批凭据")
  return join(authDirectory, `latex-approval-grant-${token.toLowerCase()}`)
}

/** Uses up a grant. Returns whether it existed, so each grant works only once. */
export async function takeLatexGrant(authDirectory: string, token: string) {
  try {
    await rm(grantPath(authDirectory, token))
    return true
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false
    throw error
  }
}
