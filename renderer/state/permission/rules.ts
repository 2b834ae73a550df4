// Reads the auto-accept switches and the permission settings.

import { isRecord } from "#common/json.ts"
import { pathKey } from "#common/path-key.ts"

/** True for on, false for off. Without an entry, a session uses the switch of its parent session or directory. */
export type AutoAccept = Record<string, boolean>

export const sessionAcceptKey = (sessionID: string, directory: string) => `session:${sessionID}:${pathKey(directory)}`

export const directoryAcceptKey = (directory: string) => `directory:${pathKey(directory)}`

/** Returns the switch of the session or its nearest ancestor. Older versions stored it under the session id alone. */
export const sessionOverride = (switches: Readonly<AutoAccept>, lineage: readonly string[], directory: string) =>
  lineage.map((id) => switches[sessionAcceptKey(id, directory)] ?? switches[id]).find((on) => on !== undefined)

/** Whether auto-accept is on for the directory or one of its sessions. */
export const hasSwitchOn = (switches: Readonly<AutoAccept>, directory: string) =>
  Object.entries(switches).some(([key, on]) => on && key.endsWith(`:${pathKey(directory)}`))

/** Whether the `permission` setting allows everything. Our server reports "allow" as a single rule for all tools. */
export const allowsAll = (setting: unknown) =>
  setting === "allow" || (isRecord(setting) && Object.keys(setting).length === 1 && setting["*"] === "allow")

/** Whether a `permission` setting contains any rule other than "allow". */
export function hasPermissionPromptRules(setting: unknown): boolean {
  if (typeof setting === "string") return setting !== "allow"
  return isRecord(setting) && Object.values(setting).some(hasPermissionPromptRules)
}

export function migrateAutoAccept(stored: unknown) {
  if (!isRecord(stored) || stored["autoAccept"]) return stored
  return { ...stored, autoAccept: isRecord(stored["autoAcceptEdits"]) ? stored["autoAcceptEdits"] : {} }
}
