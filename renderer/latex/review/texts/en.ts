/**
 * Holds the English texts of the review and, through the declaration at the end, adds their keys
 * to the app's `Texts` type. The names in double braces are places for values such as a count or a
 * path, and the count has one text for a single suggestion and one for other numbers.
 */
const texts = {
  "quorvel.workspace.accept": "Accept",
  "quorvel.workspace.reject": "Reject",
  "quorvel.review.suggestion": "Suggestion",
  "quorvel.review.current": "Current",
  "quorvel.review.conflict": "Original text not found",
  "quorvel.review.conflictHint":
    "The original text has changed or occurs more than once. Reject this suggestion, or ask the assistant for a new one.",
  "quorvel.review.conflictRefused":
    "Nothing was accepted: the original text of a suggestion was not found. Reject that one first.",
  "quorvel.review.saveFirst":
    "This project is still being saved or compiled, or has text that could not be saved. Try again afterwards.",
  "quorvel.review.partialReason": "Some suggestions were not carried out: {{reason}}",
  "quorvel.review.bar": "Suggested edits",
  "quorvel.review.count.one": "{{count}} suggestion",
  "quorvel.review.count.other": "{{count}} suggestions",
  "quorvel.review.previous": "Previous suggestion",
  "quorvel.review.next": "Next suggestion",
  "quorvel.review.acceptAll": "Accept all",
  "quorvel.review.rejectAll": "Reject all",
  "quorvel.review.acceptBatch": "Accept these",
  "quorvel.review.rejectBatch": "Reject these",
  "quorvel.review.newFile": "New file",
  "quorvel.review.previewing": "Previewing the new file {{path}}",
  "quorvel.review.leavePreview": "Leave preview",
  "quorvel.review.reload": "Reload",
  "quorvel.pending.loadFailed": "The suggestions could not be loaded.",
  "quorvel.pending.reviewUnconfirmed": "Your decision was not confirmed. Reload to see whether it was recorded.",
  "quorvel.pending.syncFailed": "The editor may not show the result yet. Reload to see it.",
  "quorvel.pending.partial": "they no longer apply, or were decided elsewhere."
} as const
export default texts

/**
 * Merges with the `Texts` interface of the language module, so a key added above is known there
 * without a second list. Because of `as const`, the types hold the exact texts and not just
 * `string`.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
