// A scope identifies one conversation of one account. It is the key for tabs, panels and selections.

import { parseJson } from "#common/json.ts"

interface ScopeIdentity {
  environment: string
  accountID: string
  /** Undefined for a draft. */
  sessionID: string | undefined
}

/** Always create scopes with this function, because they are compared as strings. */
export const sessionPanelKey = (
  environment: string,
  accountID: string,
  directory: string,
  sessionID?: string,
  draftID?: string
) => JSON.stringify([environment, accountID, sessionID ? "session" : "draft", sessionID || draftID || directory])

/** The scope for data that all conversations of an account share. */
export const recentsScope = (environment: string, accountID: string) =>
  JSON.stringify([environment, accountID, "recents", ""])

/** Returns undefined unless the scope is a conversation of a signed-in account. */
export function scopeIdentity(scope: string): ScopeIdentity | undefined {
  const members = parseJson(scope)
  if (!Array.isArray(members) || members.length !== 4) return undefined
  const [environment, accountID, kind, id] = members.filter((member) => typeof member === "string")
  if (!environment || !accountID || !id || (kind !== "session" && kind !== "draft")) return undefined
  return { environment, accountID, sessionID: kind === "session" ? id : undefined }
}
