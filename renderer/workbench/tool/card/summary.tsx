import { For, Show } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { COLON, localize } from "#renderer/workbench/tool/label.ts"

export function SummaryView(props: { summary: ToolSummary }) {
  const { t, locale } = useI18n()
  return (
    <>
      <Show when={props.summary.fields.length > 0}>
        <p data-slot="facts">{factsLine(props.summary, locale())}</p>
      </Show>
      <Show when={(props.summary.total ?? 0) > props.summary.items.length && props.summary.total}>
        {(total) => <p>{t("quorvel.sessionTool.shown", { total: total(), shown: props.summary.items.length })}</p>}
      </Show>
      <Show when={props.summary.items.length > 0}>
        <ul>
          <For each={props.summary.items}>{(item) => <li>{item}</li>}</For>
        </ul>
      </Show>
      <Show when={props.summary.note}>{(note) => <p>{note()}</p>}</Show>
    </>
  )
}

export const isEmptySummary = ({ fields, items, note }: ToolSummary) => fields.length + items.length === 0 && !note

function factsLine({ fields }: ToolSummary, locale: string) {
  // Removes the full stop of a value that is a sentence.
  const facts = fields.map(({ label, value }) => label + localize(COLON, locale) + value.replace(/[。.]$/, ""))
  return facts.join(localize(["; ", "；", "；"], locale)) + localize([".", "。", "。"], locale)
}
