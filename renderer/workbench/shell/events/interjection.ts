// Sends one interjection to a roundtable, with a note in the conversation that tells how it went.

import type { InterjectionAnswer } from "#common/bridge/views.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { ConversationRecord } from "#renderer/platform/event/session.ts"
import { failed } from "#renderer/platform/failed.ts"

const MAX_LENGTH = 2000

/** Rejects only while nothing has been sent. It never sends twice: a lost answer may have arrived all the same. */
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
