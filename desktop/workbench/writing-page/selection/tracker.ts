// Records the visible writing document as the account's current one. Changes are debounced, because each write reads
// the document and takes the session's lock. Conversations have their own record.

import type { WritingSelectionState } from "#common/bridge/writing.ts"
import { type JsonRecord, optionalText, textOf } from "#common/json.ts"

interface TrackerInput {
  /** Returns the document's record, or undefined if it can't be read. */
  load(documentID: string): Promise<JsonRecord | undefined>
  /** Records the document, or null for none. Resolves with false if this fails. */
  select(documentID: string | null): Promise<boolean>
  publish?(state: WritingSelectionState): void
}

const DEBOUNCE_MS = 300

export function createWritingSelection({ load, select, publish }: TrackerInput) {
  let wantedID: string | null = null
  /** Undefined before the first write, and after one that has failed. */
  let recordedID: string | null | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastWrite: Promise<unknown> = Promise.resolve()

  async function write() {
    const documentID = wantedID
    if (documentID === recordedID) return
    recordedID = (await select(documentID)) ? documentID : undefined
    // Clears the record, which would otherwise still contain the last document.
    if (recordedID === undefined && documentID && (await select(null))) recordedID = null
    if (!publish) return
    const state = await describe(recordedID ?? null)
    if (documentID === wantedID) publish(state)
  }

  async function describe(documentID: string | null): Promise<WritingSelectionState> {
    const { project_id, title } = (documentID && (await load(documentID))) || {}
    const projectID = optionalText(project_id)
    return { documentID, ...(projectID && { projectID }), title: textOf(title) }
  }

  return {
    update(documentID: string | undefined) {
      wantedID = documentID ?? null
      clearTimeout(timer)
      timer = setTimeout(() => (lastWrite = lastWrite.then(write)), DEBOUNCE_MS)
    }
  }
}
