// What the window's storage keeps of LaTeX projects: unsaved texts, and the undo history of the file that was edited last.

import { isRecord } from "#common/json.ts"
import { localKeys, readLocal, removeLocal } from "#renderer/platform/storage/local.ts"

export const HISTORY_KEY = "quorvel.latex.undo"
const DRAFT_PREFIX = "quorvel.latex.draft."

export const draftKey = (accountID: string, projectID: string, path: string) =>
  DRAFT_PREFIX + [accountID, projectID, path].join("/")

/** Call this when a project was deleted permanently. */
export function removeStoredTexts(accountID: string, projectID: string) {
  const history = readLocal(HISTORY_KEY)
  const isOfProject = isRecord(history) && String(history["fileKey"]).includes(JSON.stringify(projectID))
  if (isOfProject) removeLocal(HISTORY_KEY)
  localKeys()
    .filter((key) => key.startsWith(draftKey(accountID, projectID, "")))
    .forEach(removeLocal)
}
