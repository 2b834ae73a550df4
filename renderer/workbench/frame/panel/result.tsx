/*
 * Lays out a tool's summary as headings, a list of labelled fields, a list of plain items and a
 * closing note. It keeps no state and reads everything from `detail`, so a new detail updates the
 * article in place. A missing summary leaves just the headings and empty lists.
 */
import { For, Show } from "solid-js"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./result.css"

/** The answer of a tool that has no panel of its own. */
export function ToolResult(props: { detail: { title: string; summary?: ToolSummary | undefined } }) {
  const { t } = useLanguage()
  return (
    <article data-component="tool-result">
      <header>
        <h2>{t("quorvel.sessionTool.result")}</h2>
        <h3>{props.detail.title}</h3>
      </header>
      <dl>
        <For each={props.detail.summary?.fields}>
          {(field) => (
            <>
              <dt>{field.label}</dt>
              <dd>{field.value}</dd>
            </>
          )}
        </For>
      </dl>
      <ul>
        <For each={props.detail.summary?.items}>{(item) => <li>{item}</li>}</For>
      </ul>
      <Show when={props.detail.summary?.note}>{(note) => <p>{note()}</p>}</Show>
    </article>
  )
}
