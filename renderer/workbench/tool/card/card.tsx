// The card of one call of a product tool. It only draws.

import { createMemo, For, Show, useContext } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import { isRefusal, parseOutput, progressOf } from "../call.ts"
import { localize } from "../label.ts"
import { INCOMPLETE } from "../summary/labels.ts"
import { summarizeTool } from "../summary/summary.ts"
import { describeQuorvelTool } from "../title/describe.ts"
import { toolSentence } from "../title/sentence.ts"
import { KnowledgeFindings } from "./findings.tsx"
import { LoneCall } from "./lone.ts"
import { isEmptySummary, SummaryView } from "./summary.tsx"
import "./card.css"

export function QuorvelTool(props: ToolRendererProps) {
  const { t, locale } = useI18n()
  const isLone = useContext(LoneCall)
  const output = createMemo(() => props.output && parseOutput(props.output))
  const summary = createMemo(() => summarizeTool(props.tool, output(), locale()))
  const hasSummary = () => Boolean(props.output) && !isEmptySummary(summary())
  const steps = createMemo(() => progressOf(props.metadata).steps)
  const hasDetails = createMemo(() => steps().length > 0 || hasSummary())
  const sentence = createMemo(() => {
    const { tool, input, status } = props
    const presentation = describeQuorvelTool(tool, input, locale())
    if (!presentation) return tool
    return toolSentence({ tool, input, presentation, running: isPending(status), total: summary().total }, locale())
  })
  const refusal = (
    <Show when={isRefusal(output())}>
      <span data-slot="tool-failure">{localize(INCOMPLETE, locale())}</span>
    </Show>
  )

  const Details = () => (
    <section
      data-component="tool-summary"
      data-slot={isLone() ? undefined : "tool-list"}
      aria-label={t("quorvel.sessionTool.result")}
    >
      <Show when={steps().length > 0}>
        <ol>
          <For each={steps()}>{(step) => <li>{step}</li>}</For>
        </ol>
      </Show>
      <Show when={hasSummary()}>
        <SummaryView summary={summary()} />
      </Show>
      <Show when={props.tool === "quorvel_search"}>
        <KnowledgeFindings title={sentence()} input={props.input} output={output()} summary={summary()} />
      </Show>
    </section>
  )

  return (
    <Show when={!isLone() || !hasDetails()} fallback={<Details />}>
      <BasicTool
        status={props.status}
        trigger={{
          title: sentence(),
          titleClass: "tool-sentence",
          subtitle: isPending(props.status) ? steps().at(-1) : undefined,
          action: refusal
        }}
        // The reason for a refusal is all that such a call has to show.
        defaultOpen={props.defaultOpen || isRefusal(output())}
        open={props.open}
        onOpenChange={(open) => {
          props.onOpenChange?.(open)
          props.onContentRendered?.()
        }}
        hideDetails={props.hideDetails}
      >
        <Show when={hasDetails()}>
          <Details />
        </Show>
      </BasicTool>
    </Show>
  )
}
