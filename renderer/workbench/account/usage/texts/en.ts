/**
 * Holds the English texts of the usage display. Names in double braces are placeholders. The
 * declaration at the end merges the keys into the shared text type.
 */
const texts = {
  "quorvel.quota.title": "Usage",
  "quorvel.quota.label": "Usage: {{percent}}% of the context",
  "quorvel.quota.context": "Context",
  "quorvel.quota.percent": "{{used}}% used, {{left}}% left",
  "quorvel.quota.tokens": "{{used}} / {{limit}} tokens",
  "quorvel.quota.unknown": "unknown",
  "quorvel.quota.nearlyFull": "The context is nearly full. Summarising the conversation makes room.",
  "quorvel.quota.coins": "Coins",
  "quorvel.quota.freeTokens": "Free tokens",
  "quorvel.quota.billing": "Coin history"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
