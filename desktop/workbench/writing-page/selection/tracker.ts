// Records the visible writing document as the account's current one. Changes are debounced, because each write reads
// the document and takes the session's lock. Conversations have their own record.

import type { WritingSelectionState } from "#common/bridge/writing.ts"
import type { JsonRecord } from "#common/json.ts"
import { textOf } from "#desktop/cloud/answer.ts"

interface TrackerInput {
  /** Returns the document's record, or undefined if it can't be read. */
  load(documentID: string): Promise<JsonRecord | undefined>
  /** Records the document, or null for none. Resolves with false if this fails. */
  select(documentID: string | null): Promise<boolean>
  publish?(state: WritingSelectionState): void
}

const REST_MS = 300

export function createWritingSelection({ load, select, publish }: TrackerInput) {
  let wanted: string | null = null
  /** Undefined before the first write, and after one that has failed. */
  let recorded: string | null | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let written: Promise<unknown> = Promise.resolve()

  async function write() {
    const documentID = wanted
    if (documentID === recorded) return
    recorded = (await select(documentID)) ? documentID : undefined
    // Clears the record, which would otherwise still contain the last document.
    if (recorded === undefined && documentID && (await select(null))) recorded = null
    if (!publish) return
    const state = await describe(recorded ?? null)
    if (documentID === wanted) publish(state)
  }

  async function describe(documentID: string | null): Promise<WritingSelectionState> {
    const { project_id, title } = (documentID && (await load(documentID))) || {}
    const projectID = textOf(project_id)
    return { documentID, ...(projectID && { projectID }), title: textOf(title) ?? "" }
  }

  return {
    update(documentID: string | undefined) {
      wanted = documentID ?? null
      clearTimeout(timer)
      timer = setTimeout(() => (written = written.then(write)), REST_MS)
    }
  }
}
