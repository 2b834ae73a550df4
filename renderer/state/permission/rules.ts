// What the user's switches and the configuration say about a request.

import { isRecord } from "#common/json.ts"
import { pathKey } from "#common/path-key.ts"

/** True is on and false is off; a key that is absent leaves the decision to what stands above it. */
export type AutoAccept = Record<string, boolean>

export const sessionAcceptKey = (sessionID: string, directory: string) => `session:${sessionID}:${pathKey(directory)}`

export const directoryAcceptKey = (directory: string) => `directory:${pathKey(directory)}`

/** The nearest switch on the way from a session up to its root. Older versions stored it under the bare id. */
export const sessionOverride = (switches: Readonly<AutoAccept>, lineage: readonly string[], directory: string) =>
  lineage.map((id) => switches[sessionAcceptKey(id, directory)] ?? switches[id]).find((on) => on !== undefined)

/** Whether anything in the directory is switched on. */
export const hasSwitchOn = (switches: Readonly<AutoAccept>, directory: string) =>
  Object.entries(switches).some(([key, on]) => on && key.endsWith(`:${pathKey(directory)}`))

/** Whether the whole `permission` setting is "allow". Our server reports that as its one rule for all tools. */
export const allowsAll = (setting: unknown) =>
  setting === "allow" || (isRecord(setting) && Object.keys(setting).length === 1 && setting["*"] === "allow")

/** Whether a `permission` setting holds any rule that is not "allow". */
export function hasPermissionPromptRules(setting: unknown): boolean {
  if (typeof setting === "string") return setting !== "allow"
  return isRecord(setting) && Object.values(setting).some(hasPermissionPromptRules)
}

export function migrateAutoAccept(stored: unknown) {
  if (!isRecord(stored) || stored["autoAccept"]) return stored
  return { ...stored, autoAccept: isRecord(stored["autoAcceptEdits"]) ? stored["autoAcceptEdits"] : {} }
}
