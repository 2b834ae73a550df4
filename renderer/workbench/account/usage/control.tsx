// The ring beside the send button shows how full the context is. Its popover also has the account's balance.

import { lazy, Show } from "solid-js"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { ProgressCircle } from "#renderer/kit/display/progress-circle.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { createQuota, type Quota } from "#renderer/workbench/account/usage/quota-controller.ts"
import "./control.css"

/**
 * Loaded when the dialog is first shown, so the prompt doesn't have to wait for the billing code.
 */
const BillingHistoryDialog = lazy(() => import("#renderer/workbench/account/billing/billing-history-dialog.tsx"))

/**
 * Joins the ring, its popover and the way into the billing dialog. One quota object feeds both the
 * ring and the popover, so their percentage and tone agree.
 */
export function PromptQuotaControl(props: { controller: PromptController }) {
  // Passed as a function, so that the quota follows when the prompt gets another controller.
  const quota = createQuota(() => props.controller)
  const dialog = useDialog()
  const { t } = useLanguage()
  let trigger: HTMLElement | undefined
  // Without a known context the label is just the title. The check is for undefined, so 0 percent
  // is still read out.
  const label = () => {
    const percent = quota.context()?.usedPercent
    return percent === undefined ? t("quorvel.quota.title") : t("quorvel.quota.label", { percent })
  }

  // Order matters: the popover closes, the focus goes to the ring, and only then does the dialog
  // open and note where the focus was.
  function showBilling() {
    quota.setOpen(false)
    // The dialog returns the focus to the element that had it, which must not be in the closing popover.
    trigger?.focus()
    void dialog.show(() => <BillingHistoryDialog />)
  }

  return (
    <Popover
      placement="top-end"
      gutter={8}
      open={quota.isOpen()}
      onOpenChange={quota.setOpen}
      triggerAs={IconButton}
      triggerProps={{
        // Keeps the ring's element for showBilling, which has to focus it.
        ref: (element: HTMLElement) => (trigger = element),
        variant: "ghost",
        class: "qv-quota",
        "aria-label": label(),
        title: label()
      }}
      trigger={
        <ProgressCircle
          aria-hidden="true"
          size={14}
          data-tone={quota.context()?.tone}
          percentage={quota.context()?.usedPercent}
        />
      }
    >
      <PromptQuotaPopover quota={quota} onBilling={showBilling} />
    </Popover>
  )
}

/**
 * Shows the context's fill level and, if there is a balance, the coins and free tokens with the
 * button to the history. The warning about a nearly full context stands with the compact button,
 * so it appears only when compacting is possible.
 */
function PromptQuotaPopover(props: { quota: Quota; onBilling: () => void }) {
  const { t, intl } = useLanguage()
  // Null and undefined give undefined, so callers can put a dash or "unknown" in their place,
  // while 0 is printed as a number. At most four decimals are kept: 1.23456 becomes 1.2346 in
  // English.
  const number = (value: number | null | undefined) => value?.toLocaleString(intl(), { maximumFractionDigits: 4 })
  // Read through a function, so that a balance arriving while the popover is open is shown.
  const balance = () => props.quota.usage.state
  return (
    // The group takes the initial focus. On the first button, a stray Enter would compact the conversation.
    <div data-component="quota-popover" tabIndex={0} role="group" aria-label={t("quorvel.quota.title")}>
      <section data-tone={props.quota.context()?.tone}>
        <p data-slot="row">
          <b>{t("quorvel.quota.context")}</b>
          <Show when={props.quota.context()}>
            {(context) => t("quorvel.quota.percent", { used: context().usedPercent, left: context().remainingPercent })}
          </Show>
        </p>
        <Show when={props.quota.context()}>
          {(context) => <div data-slot="bar" style={{ "--used": `${context().usedPercent}%` }} />}
        </Show>
        <small>
          {t("quorvel.quota.tokens", {
            used: props.quota.used().toLocaleString(intl()),
            limit: number(props.quota.limit()) ?? t("quorvel.quota.unknown")
          })}
        </small>
        <Show when={props.quota.canCompact()}>
          <Show when={props.quota.context()?.tone === "danger"}>
            <small>{t("quorvel.quota.nearlyFull")}</small>
          </Show>
          <Button size="compact" variant="outline" onClick={() => props.quota.compact()}>
            {t("command.session.compact")}
          </Button>
        </Show>
      </section>
      <Show when={props.quota.usage.hasBalance()}>
        <section>
          <p data-slot="row">
            <b>{t("quorvel.quota.coins")}</b>
            {number(balance().coins) ?? "—"}
          </p>
          <p data-slot="row">
            <b>{t("quorvel.quota.freeTokens")}</b>
            {number(balance().tokens) ?? "—"}
          </p>
          <Button size="compact" variant="outline" onClick={() => props.onBilling()}>
            {t("quorvel.quota.billing")}
          </Button>
        </section>
      </Show>
    </div>
  )
}
