/*
 * Draws billing rows as a list with title, signed or unsigned amount, description and time, and a
 * status text in place of the list if there are no rows. It holds no data of its own: the rows
 * come ready from the caller, and only the times are formatted here.
 */
import { createMemo, Index, Show } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type BillingRow, shortened } from "#renderer/workbench/account/billing/billing-rows.ts"
import "./billing-list.css"

/** `empty` is shown if there are no rows. */
export function BillingList(props: { rows: readonly BillingRow[]; empty: string | undefined }) {
  const { intl } = useLanguage()
  // Shared by all rows, and rebuilt when the language changes.
  const times = createMemo(() => new Intl.DateTimeFormat(intl(), { dateStyle: "short", timeStyle: "short" }))
  // Text that isn't a date is returned unchanged, because format would throw on it.
  const timeText = (time: string) => (Number.isNaN(Date.parse(time)) ? time : times().format(new Date(time)))
  // Index keeps list items by position, as the rows have no id to match them by.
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
                <Show when={shortened(row().description)} fallback={<small>{row().description}</small>}>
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
