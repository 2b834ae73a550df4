/**
 * Holds the English billing texts and adds their literal types to the shared Texts interface;
 * callers supply the value for {{amount}}.
 */
const texts = {
  "quorvel.billing.coins": "{{amount}} coins",
  "quorvel.billing.sessionTotal": "Used in this conversation",
  "quorvel.billing.pending": "Being counted…",
  "quorvel.billing.summaryNote":
    "Includes model calls and product tasks. “≥” means that some charges aren’t confirmed yet."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
