// Sends a message to a running roundtable, and notes its status in the conversation.

import type { InterjectionAnswer } from "#common/bridge/views.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { ConversationRecord } from "#renderer/platform/event/session.ts"
import { failed } from "#renderer/platform/failed.ts"

const MAX_LENGTH = 2000

/** Rejects only before anything is sent. Never retries: the message may have arrived although the answer was lost. */
export async function sendScholarInterjection(options: {
  t: Translator["t"]
  text: string
  record: ConversationRecord
  send: () => Promise<InterjectionAnswer>
  status: (text: string) => void
}) {
  const { t, text, record } = options
  if (!text.trim() || text.length > MAX_LENGTH) throw new Error(t("quorvel.interjection.length"))
  await record(t("quorvel.interjection.note", { status: t("quorvel.interjection.sending") }))

  const answer = await options.send().catch(failed("send an interjection"))
  const outcome = !answer ? "unconfirmed" : answer.accepted ? "accepted" : answer.queued ? "queued" : "refused"
  const status = t(`quorvel.interjection.${outcome}`)
  options.status(status)

  await record(t("quorvel.interjection.note", { status })).catch((error: unknown) => {
    failed("update the note of an interjection")(error)
    options.status(t("quorvel.interjection.unrecorded", { status }))
  })
}
