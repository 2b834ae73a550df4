// Prompts that were written while the session worked, and are sent after it.

import { ScopedKey } from "#renderer/platform/scope.ts"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { type SendInput, sendPrompt } from "#renderer/prompt/send/send.ts"

export interface FollowupDraft extends OutgoingPrompt {
  id: string
  sessionID: string
  sessionDirectory: string
  /** Drawn at the first attempt: an id from the time of queueing would sort before the running answer. */
  messageID?: string | undefined
}

/** A follow-up that goes back into the editor. */
export type FollowupEdit = Pick<FollowupDraft, "id" | "prompt" | "context" | "messageID">

interface FollowupInput extends Pick<SendInput, "server" | "openBlobs"> {
  sessionID: string
  /** Asked when no other window can send it any more. Nothing when one has done so already. */
  read: () => Promise<FollowupDraft | undefined>
  optimisticBusy: boolean
  /** Keeps the id with the draft: a retry, also after a crash, then asks first whether the message has arrived. */
  onAttempt: (messageID: string) => Promise<void>
}

/** True when the server holds it; false when it was cancelled or another window is sending to the session. */
export function sendFollowupDraft(input: FollowupInput): Promise<boolean> {
  // A page that is served without encryption from another computer has no locks.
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
