// Keeps the account's record of the writing document that she works on in line with the one on screen. A conversation has
// a record of its own, so this one need not follow every step: a write reads the document and holds the session's lock.

import type { WritingSelectionState } from "#common/bridge/writing.ts"
import type { JsonRecord } from "#common/json.ts"
import { textOf } from "#desktop/cloud/answer.ts"

interface TrackerInput {
  /** The document's record; nothing when it can't be read. */
  load(documentID: string): Promise<JsonRecord | undefined>
  /** Records the document, or that there is none. Answers whether it did. */
  select(documentID: string | null): Promise<boolean>
  publish?(state: WritingSelectionState): void
}

const REST_MS = 300

export function createWritingSelection({ load, select, publish }: TrackerInput) {
  let wanted: string | null = null
  /** Not known before the first write, and after one that has failed. */
  let recorded: string | null | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let written: Promise<unknown> = Promise.resolve()

  async function write() {
    const documentID = wanted
    if (documentID === recorded) return
    recorded = (await select(documentID)) ? documentID : undefined
    // The document before must not pass for the one on screen.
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
