/**
 * The English texts of the billing history, and the source of the key types for them. Components
 * look them up through the translator, which fills in placeholders such as {{amount}}. The keys
 * under group, kind and detail are put together at run time from a group id, an entry's kind or a
 * field name, so a search for the full key finds no use of them. Renaming one means renaming the
 * id or field it ends with.
 */
const texts = {
  "quorvel.billing.title": "Coin history",
  "quorvel.billing.close": "Close coin history",
  "quorvel.billing.scopeLabel": "Scope",
  "quorvel.billing.scopeSession": "This conversation",
  "quorvel.billing.scopeAccount": "Whole account",
  "quorvel.billing.sessionIntro": "Model calls and product tasks of this conversation",
  "quorvel.billing.intro": "Recent debits and credits in all products",
  "quorvel.billing.refresh": "Refresh",
  "quorvel.billing.loading": "Refreshing…",
  "quorvel.billing.fetching": "Reading the history…",
  "quorvel.billing.empty": "Nothing has been booked yet",
  "quorvel.billing.filterLabel": "Product",
  "quorvel.billing.group.all": "All",
  "quorvel.billing.group.quorvel": "Quorvel",
  "quorvel.billing.group.lambrek": "Lambrek",
  "quorvel.billing.group.orrinford": "Orrinford",
  "quorvel.billing.partial": "Some records couldn’t be read, so this list may be incomplete.",
  "quorvel.billing.unavailable": "The history can’t be read right now. Refresh in a moment.",
  "quorvel.billing.desktopRequired": "The account’s history is shown in the desktop app.",
  "quorvel.billing.change": "Balance changed",
  "quorvel.billing.note": "Only recent records are listed. Charges and refunds may take a moment to appear",
  "quorvel.billing.legacySourceNote": "Older records that name no product stand under Quorvel",
  "quorvel.billing.kind.agent": "Model call",
  "quorvel.billing.kind.writing": "Writing task",
  "quorvel.billing.kind.latex": "LaTeX task",
  "quorvel.billing.kind.orrinford": "Review task",
  "quorvel.billing.unconfirmed": "Not confirmed",
  "quorvel.billing.detail.inputTokens": "{{amount}} tokens in",
  "quorvel.billing.detail.outputTokens": "{{amount}} tokens out",
  "quorvel.billing.detail.cachedTokens": "{{amount}} cached",
  "quorvel.billing.detail.textCoins": "text {{amount}} coins",
  "quorvel.billing.detail.imageCoins": "pictures {{amount}} coins",
  "quorvel.billing.detail.refundedCoins": "{{amount}} coins refunded"
} as const
export default texts

/**
 * Merges these keys into the shared Texts interface, which lets the translator's type know them
 * without a central list of all texts.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
