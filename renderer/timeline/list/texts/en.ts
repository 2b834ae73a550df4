/**
 * Holds the English texts of the conversation list. The declaration below adds their keys to the
 * shared `Texts` interface by merging.
 */
const texts = {
  "session.messages.label": "Conversation",
  "session.messages.answerContinues": "The rest is in the conversation.",
  "session.messages.jumpToLatest": "Jump to latest",
  "session.messages.loadingEarlier": "Loading earlier messages…",
  "session.messages.loadEarlierFailed": "Earlier messages could not be loaded."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
