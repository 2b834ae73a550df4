/**
 * Holds the English wording for the approval controls and, through its type, the list of keys that
 * the Chinese tables are checked against. The keys are also merged into the shared Texts interface
 * at the end. A key that is added, renamed or removed here should therefore change in the other
 * languages too. The provider throws the text of "quorvel.approval.error" when a draft's choice
 * can't be applied to its new session.
 */
const texts = {
  "quorvel.approval.manualLabel": "Ask me",
  "quorvel.approval.smartLabel": "Smart approval",
  "quorvel.approval.autoLabel": "Allow all",
  "quorvel.approval.reviewingShort": "Reviewing",
  "quorvel.approval.settingsTitle": "Who answers the assistant’s requests",
  "quorvel.approval.sessionOnly": "For this conversation only",
  "quorvel.approval.manualHint": "You answer every request yourself",
  "quorvel.approval.confirmEnable": "Turn on smart approval",
  "quorvel.approval.saving": "Saving…",
  "quorvel.approval.confirmScope":
    "Reading, searching and suggesting changes never need your permission. With smart approval, suggested changes to LaTeX projects take effect at once, without waiting for you.",
  "quorvel.approval.confirmUsage":
    "A model reviews all other requests, which uses a little of your balance. The plainly harmless ones are allowed for you, the rest still wait for you.",
  "quorvel.approval.confirmHint": "You can go back to answering yourself at any time.",
  "quorvel.approval.noGateway":
    "No model gateway is connected, so no model is asked: all other requests are still yours to answer.",
  "quorvel.approval.noSession": "Takes effect when the conversation begins.",
  "quorvel.approval.error": "The approval mode could not be changed. Please try again.",
  "quorvel.approval.detailsLabel": "About smart approval",
  "quorvel.approval.capabilities":
    "Other requests, such as commands and steps in a web page, are reviewed first, and allowed one by one if they are plainly harmless and serve what you asked for.",
  "quorvel.approval.boundary":
    "Keys and passwords, files outside the project, settings that change the assistant’s own rights, and anything in doubt are always left to you.",
  "quorvel.approval.history": "Latest reviews",
  "quorvel.approval.needsUser": "Left to you",
  "quorvel.approval.allowed": "Allowed",
  "quorvel.approval.rejected": "Denied"
} as const
/**
 * The table is a named constant and not an inline export, because the declaration below needs
 * `typeof texts`.
 */
export default texts

declare module "#renderer/kit/language/texts.ts" {
  // The body is empty because the members come from `extends`. Declarations of one interface
  // merge, so this adds to Texts and replaces nothing.
  interface Texts extends Readonly<typeof texts> {}
}
