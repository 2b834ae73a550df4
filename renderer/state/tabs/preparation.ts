// Lets panels that store something for a draft move it to the draft's new session.

import type { Preparation, PreparationScope } from "#renderer/platform/event/session.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"

/**
 * Must be called before the session exists, while the draft is still open. Returns a function that runs what the panels
 * register.
 */
export function captureQuorvelSessionPreparation(scope: PreparationScope) {
  const preparations: Preparation[] = []
  sendEvent("quorvel:session-prepare", { ...scope, register: (preparation) => void preparations.push(preparation) })
  return async (id: string, directory = scope.directory) => {
    await Promise.all(preparations.map((prepare) => prepare(id, directory)))
  }
}

export function announceQuorvelSessionCreated(id: string, directory: string, draftID?: string) {
  sendEvent("quorvel:session-created", { id, directory, ...(draftID && { draftID }) })
}
