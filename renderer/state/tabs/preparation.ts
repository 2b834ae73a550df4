// How the panels that keep something for a draft hand it to the session that takes the draft's place.

import type { Preparation, PreparationScope } from "#renderer/platform/event/session.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"

/** Call it before the session exists, so that the listeners still see the draft. The answer runs what they register. */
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
