// How the panels that keep something for a draft hand it to the session that takes the draft's place.

export const SESSION_PREPARE_EVENT = "quorvel:session-prepare"
export const SESSION_CREATED_EVENT = "quorvel:session-created"

export type Preparation = (sessionID: string, directory: string) => Promise<unknown>

export interface PreparationScope {
  directory: string
  serverURL: string
  draftID?: string | undefined
  id?: string | undefined
}

/** Call it before the session exists, so that the listeners still see the draft. The answer runs what they register. */
export function captureQuorvelSessionPreparation(scope: PreparationScope, target: EventTarget = window) {
  const preparations: Preparation[] = []
  const register = (preparation: Preparation) => void preparations.push(preparation)
  target.dispatchEvent(new CustomEvent(SESSION_PREPARE_EVENT, { detail: { ...scope, register } }))
  return async (id: string, directory = scope.directory) => {
    await Promise.all(preparations.map((prepare) => prepare(id, directory)))
  }
}

export function announceQuorvelSessionCreated(
  id: string,
  directory: string,
  target: EventTarget = window,
  draftID?: string
) {
  target.dispatchEvent(
    new CustomEvent(SESSION_CREATED_EVENT, { detail: { id, directory, ...(draftID && { draftID }) } })
  )
}
