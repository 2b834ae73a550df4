/*
 * Shows the polled session cost in two places: below a finished answer for its turn, and as a
 * total for the conversation. Both read the same optional billing context, so they share one
 * report and update when it changes. An amount passes through amountText, which returns nothing
 * while no coins are known; the turn then shows no text, and the total says that counting is still
 * going on.
 */
import { Show } from "solid-js"
import type { BillingAmount } from "#common/cloud/billing.ts"
import type { AssistantMessage } from "#common/records/message.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionBilling } from "#renderer/session/derived/billing/billing.ts"
import "./session-billing.css"

/** The cost of a whole turn, shown below its finished answer. */
export function TurnBilling(props: { message: AssistantMessage }) {
  const billing = useSessionBilling()
  const { t } = useLanguage()
  return (
    <Show when={props.message.time.completed && amountText(billing?.report()?.turns[props.message.parentID], t)}>
      {(text) => (
        <span data-component="turn-billing" data-turn={props.message.parentID} title={t("quorvel.billing.summaryNote")}>
          {text()}
        </span>
      )}
    </Show>
  )
}

export function SessionBillingSummary() {
  const billing = useSessionBilling()
  const { t } = useLanguage()
  function total() {
    const report = billing?.report()
    // The report is undefined both before the first answer and after a failure, so hasFailed
    // decides between the pending text and a dash.
    if (!report) return billing?.hasFailed() ? "—" : t("quorvel.billing.pending")
    // Without any charge there is no amount to confirm.
    const isFree = report.entries.length === 0 && !report.total.incomplete
    return isFree
      ? t("quorvel.billing.coins", { amount: "0" })
      : (amountText(report.total, t) ?? t("quorvel.billing.pending"))
  }
  return (
    <Show when={billing}>
      <div data-component="session-billing-summary">
        <span>{t("quorvel.billing.sessionTotal")}</span>
        <b>{total()}</b>
        <small>{t("quorvel.billing.summaryNote")}</small>
      </div>
    </Show>
  )
}

function amountText(amount: BillingAmount | undefined, t: Translator["t"]) {
  // Returning undefined instead of a text lets each caller choose its own fallback.
  if (!amount?.coins) return undefined
  // An incomplete amount is a lower bound: 12 coins with charges still open reads “≥ 12 coins”.
  return (amount.incomplete ? "≥ " : "") + t("quorvel.billing.coins", { amount: amount.coins })
}
