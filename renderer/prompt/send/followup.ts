// Follow-ups: prompts that the user has written while the session was working, and that are sent afterwards.

import { ScopedKey } from "#renderer/platform/scope.ts"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { type SendInput, sendPrompt } from "#renderer/prompt/send/send.ts"

export interface FollowupDraft extends OutgoingPrompt {
  id: string
  sessionID: string
  sessionDirectory: string
  /** Created at the first attempt, because an id from the time of queueing would sort before the running answer. */
  messageID?: string | undefined
}

/** A follow-up that returns to the editor. */
export type FollowupEdit = Pick<FollowupDraft, "id" | "prompt" | "context" | "messageID">

interface FollowupInput extends Pick<SendInput, "server" | "openBlobs"> {
  sessionID: string
  /** Reads the follow-up once no other window can send it. Resolves to undefined if another one has sent it. */
  read: () => Promise<FollowupDraft | undefined>
  optimisticBusy: boolean
  /** Stores the id with the follow-up, so that a retry, even after a crash, first checks whether it has arrived. */
  onAttempt: (messageID: string) => Promise<void>
}

/** Resolves to false if sending was cancelled, or another window is sending to the session. */
export function sendFollowupDraft(input: FollowupInput): Promise<boolean> {
  // Locks need a secure context, which a page loaded over plain HTTP from another computer is not.
  if (!isSecureContext) return send(input)
  const name = `followup:${ScopedKey.from(input.server.sdk.scope, input.sessionID)}`
  return navigator.locks.request(name, { ifAvailable: true }, (lock) => (lock ? send(input) : false))
}

async function send({ read, ...input }: FollowupInput) {
  const draft = await read()
  if (!draft) return false
  const session = { sessionID: draft.sessionID, directory: draft.sessionDirectory }
  const outcome = await sendPrompt({ ...input, outgoing: draft, session, messageID: draft.messageID })
  if (outcome.status === "failed") throw outcome.error
  return outcome.status === "sent"
}
