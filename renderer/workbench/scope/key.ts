// A scope names one conversation of one account. Tabs, panels and selections are all kept under it.

import { parseJson } from "#common/json.ts"

interface ScopeIdentity {
  environment: string
  accountID: string
  /** Nothing for a draft. */
  sessionID: string | undefined
}

/** Scopes are compared as text, so nobody builds one by hand. */
export const sessionPanelKey = (
  environment: string,
  accountID: string,
  directory: string,
  sessionID?: string,
  draftID?: string
) => JSON.stringify([environment, accountID, sessionID ? "session" : "draft", sessionID || draftID || directory])

/** For what an account keeps across its conversations. */
export const recentsScope = (environment: string, accountID: string) =>
  JSON.stringify([environment, accountID, "recents", ""])

/** Nothing unless the scope names a conversation of a signed-in account. */
export function scopeIdentity(scope: string): ScopeIdentity | undefined {
  const members = parseJson(scope)
  if (!Array.isArray(members) || members.length !== 4) return undefined
  const [environment, accountID, kind, id] = members.filter((member) => typeof member === "string")
  if (!environment || !accountID || !id || (kind !== "session" && kind !== "draft")) return undefined
  return { environment, accountID, sessionID: kind === "session" ? id : undefined }
}
