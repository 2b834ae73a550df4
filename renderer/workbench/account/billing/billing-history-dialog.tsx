// The cost of the open session, and the transactions of the account.

import { createMemo, createSignal, For, Index, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { SessionBillingSummary } from "#renderer/session/derived/billing/session-billing.tsx"
import { createBillingHistory } from "#renderer/workbench/account/billing/billing-history-controller.ts"
import {
  type BillingRow,
  bookingRow,
  chargeRow,
  excerptOf,
  isInGroup,
  LEDGER_GROUPS,
  type LedgerGroup
} from "#renderer/workbench/account/billing/billing-rows.ts"
import "./billing-history-dialog.css"

/**
 * Both scopes' views get the one controller of the dialog, so the refresh button and the lists
 * share their loading state.
 */
interface ScopeProps {
  billing: ReturnType<typeof createBillingHistory>
}

/**
 * Creates its controller on each opening, so scope, rows and errors start anew. With session
 * billing, a summary and a scope switch come first; without it, only the account's transactions
 * can be seen. The body below is swapped according to the scope.
 */
export default function BillingHistoryDialog() {
  const billing = createBillingHistory()
  const { t } = useLanguage()
  // A function and not a value, so that the intro and the body follow a later change of scope.
  const isSessionScope = () => billing.scope() === "session"
  return (
    <DialogFrame fit containerClass="qv-billing-dialog">
      <DialogHeader closeLabel={t("quorvel.billing.close")}>
        <DialogTitle>{t("quorvel.billing.title")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <Show when={billing.session}>
          <SessionBillingSummary />
          <SegmentedControl
            fullWidth
            aria-label={t("quorvel.billing.scopeLabel")}
            value={billing.scope()}
            onChange={billing.choose}
          >
            <SegmentedControlItem value="session">{t("quorvel.billing.scopeSession")}</SegmentedControlItem>
            <SegmentedControlItem value="account">{t("quorvel.billing.scopeAccount")}</SegmentedControlItem>
          </SegmentedControl>
        </Show>
        <div data-slot="billing-intro">
          {t(isSessionScope() ? "quorvel.billing.sessionIntro" : "quorvel.billing.intro")}
          <Button size="compact" variant="ghost" icon="reload" disabled={billing.isLoading()} onClick={billing.refresh}>
            {t(billing.isLoading() ? "quorvel.billing.loading" : "quorvel.billing.refresh")}
          </Button>
        </div>
        <Show when={isSessionScope()} fallback={<AccountBookings billing={billing} />}>
          <SessionCharges billing={billing} />
        </Show>
      </DialogBody>
    </DialogFrame>
  )
}

/**
 * Shows the charges of the open session. Until there is a report the list says that it is being
 * read; a report without entries gives the text for an empty history instead.
 */
function SessionCharges(props: ScopeProps) {
  const { t, intl } = useLanguage()
  const report = () => props.billing.session?.report()
  // The failure is hidden while a new attempt runs and reappears if that one fails too.
  const failed = () => props.billing.session?.hasFailed() && !props.billing.isLoading()
  // Turns the report's order round, so that its last entry comes first. reverse changes an array
  // in place, which is harmless here because map has already made a new one.
  const rows = createMemo(() => (report()?.entries ?? []).map((entry) => chargeRow(entry, t, intl())).reverse())
  return (
    <>
      <Show when={failed()}>
        <Notice variant="error" text={t("quorvel.billing.unavailable")} />
      </Show>
      <BillingList
        rows={rows()}
        empty={failed() ? undefined : t(report() ? "quorvel.billing.empty" : "quorvel.billing.fetching")}
      />
    </>
  )
}

/**
 * Shows the account's transactions, filtered by product. The filter works on the rows already
 * loaded and sends no request.
 */
function AccountBookings(props: ScopeProps) {
  const { t } = useLanguage()
  // Belongs to this view, so going to the session scope and back resets the filter to "all", while
  // a refresh or a change of account leaves it.
  const [group, setGroup] = createSignal<LedgerGroup>("all")
  const rows = createMemo(() =>
    (props.billing.history()?.items ?? []).filter((item) => isInGroup(item, group())).map((item) => bookingRow(item, t))
  )
  // One unread source is enough: { account: true, orrinford: false } gives true. Before the first
  // answer there are no sources, so no warning is shown.
  const isPartial = () => Object.values(props.billing.history()?.sources ?? {}).includes(false)
  // Used only without an error, since the error notice already explains an empty list. While
  // loading, the text says so and doesn't claim that nothing was booked.
  const empty = () => t(props.billing.isLoading() ? "quorvel.billing.fetching" : "quorvel.billing.empty")
  return (
    <>
      <SegmentedControl
        fullWidth
        aria-label={t("quorvel.billing.filterLabel")}
        value={group()}
        onChange={(next) => next && setGroup(next)}
      >
        <For each={LEDGER_GROUPS}>
          {(id) => <SegmentedControlItem value={id}>{t(`quorvel.billing.group.${id}`)}</SegmentedControlItem>}
        </For>
      </SegmentedControl>
      <Show when={isPartial()}>
        <Notice variant="warning" text={t("quorvel.billing.partial")} />
      </Show>
      <Show when={props.billing.error()}>{(key) => <Notice variant="error" text={t(key())} />}</Show>
      <BillingList rows={rows()} empty={props.billing.error() ? undefined : empty()} />
      <div data-slot="billing-notes">
        <p>{t("quorvel.billing.note")}</p>
        <p>{t("quorvel.billing.legacySourceNote")}</p>
      </div>
    </>
  )
}

/**
 * An alert is announced by screen readers at once, a status when they are idle. So a failed
 * request interrupts, and an incomplete list doesn't.
 */
const Notice = (props: { variant: "error" | "warning"; text: string }) => (
  <Card variant={props.variant} role={props.variant === "error" ? "alert" : "status"}>
    <CardTitle>
      <Icon name="circle-alert" />
      {props.text}
    </CardTitle>
  </Card>
)

/** `empty` is shown if there are no rows. */
function BillingList(props: { rows: readonly BillingRow[]; empty: string | undefined }) {
  const { intl } = useLanguage()
  // One formatter serves all rows and is rebuilt only when the language changes.
  const times = createMemo(() => new Intl.DateTimeFormat(intl(), { dateStyle: "short", timeStyle: "short" }))
  // Formatting an invalid date throws a RangeError, so a time that can't be parsed is shown as it
  // came: "2026-03-02T09:30:00Z" is formatted, "yesterday" stays as it is.
  const timeText = (time: string) => (Number.isNaN(Date.parse(time)) ? time : times().format(new Date(time)))
  // Rows carry no id, so Index ties each list item to its position, and a reload changes the texts
  // in place. A description long enough for an excerpt can be unfolded to its full text; a shorter
  // one is printed whole.
  return (
    <div data-component="billing-list">
      <Show when={props.rows.length > 0} fallback={<p role="status">{props.empty}</p>}>
        <ul>
          <Index each={props.rows}>
            {(row) => (
              <li>
                <b>{row().title}</b>
                <span data-slot="amount" class={row().direction}>
                  {row().amount}
                </span>
                <Show when={excerptOf(row().description)} fallback={<small>{row().description}</small>}>
                  {(beginning) => (
                    <details>
                      <summary>
                        <span data-slot="beginning">{beginning()}</span>
                        <span data-slot="whole">{row().description}</span>
                        <Icon name="chevron-down" size="small" />
                      </summary>
                    </details>
                  )}
                </Show>
                <Show when={row().time}>{(time) => <time datetime={time()}>{timeText(time())}</time>}</Show>
              </li>
            )}
          </Index>
        </ul>
      </Show>
    </div>
  )
}
