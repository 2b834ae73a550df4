/**
 * Holds the English texts about interjections and sets the keys for the other languages, whose
 * files are checked against its type. `{{status}}` is filled in by the caller, which passes an
 * already translated text.
 */
const texts = {
  "quorvel.interjection.busy": "The last interjection is still being sent. Please wait.",
  "quorvel.interjection.textOnly":
    "Interjections can only be text for now. Give attachments to the agent after the discussion.",
  "quorvel.interjection.elsewhere":
    "Go back to the conversation that began this roundtable, then send your interjection.",
  "quorvel.interjection.length": "An interjection needs 1–2000 characters",
  "quorvel.interjection.note": "Roundtable interjection · {{status}}",
  "quorvel.interjection.sending": "Sending",
  "quorvel.interjection.unconfirmed": "Delivery is unconfirmed, so please check the transcript. It was not sent again",
  "quorvel.interjection.accepted": "Received, and will be answered in the discussion",
  "quorvel.interjection.queued": "Queued for the discussion",
  "quorvel.interjection.refused": "Not received. The discussion may have ended",
  "quorvel.interjection.unrecorded": "{{status}}; the note in the conversation could not be updated"
} as const
export default texts

/**
 * Merges these keys into the shared interface. A key that is renamed here must also change in the
 * translations and in the code that builds keys from an outcome.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
