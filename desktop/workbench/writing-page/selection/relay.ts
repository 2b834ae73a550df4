// Sends an instruction from a writing page to the visible conversation, and returns whether it was accepted.

import { randomUUID } from "node:crypto"
import type { WorkspaceTabEvent } from "#common/bridge/tabs.ts"
import { type JsonRecord, textOf } from "#common/json.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { writingSelectionInput } from "#desktop/workbench/writing-page/selection/request.ts"

interface RelayInput<Window> {
  /** Returns the document's record, or undefined if it can't be read. */
  load(documentID: string): Promise<JsonRecord | undefined>
  emit(window: Window, event: WorkspaceTabEvent): void
  /** Whether this document is visible in this tab. */
  isCurrent(window: Window, tabID: string, documentID: string): boolean
}

const ANSWER_TIMEOUT_MS = 30_000

export function createWritingSelectionRelay<Window extends object>({ load, emit, isCurrent }: RelayInput<Window>) {
  /** The pending instruction of each window. */
  const pending = new Map<Window, { requestID: string; answer: PromiseWithResolvers<boolean> }>()

  return {
    /** Resolves with true if the conversation has accepted the instruction. */
    async submit(window: Window, tabID: string, documentID: string, value: unknown) {
      if (pending.has(window) || !isCurrent(window, tabID, documentID)) return false
      const requestID = randomUUID()
      const answer = Promise.withResolvers<boolean>()
      pending.set(window, { requestID, answer })
      try {
        const input = writingSelectionInput(value, documentID, textOf((await load(documentID))?.["updated_at"]))
        if (!input || !isCurrent(window, tabID, documentID)) return false
        emit(window, { tabID, selectionInput: { requestID, input } })
        // Counts as accepted even if the user has switched tabs meanwhile. After an error, the user would send it
        // again.
        return (await resolvesWithin(ANSWER_TIMEOUT_MS, answer.promise)) && (await answer.promise)
      } finally {
        pending.delete(window)
      }
    },

    complete(window: Window, requestID: string, accepted: boolean) {
      const waiting = pending.get(window)
      if (waiting?.requestID === requestID) waiting.answer.resolve(accepted)
    }
  }
}
