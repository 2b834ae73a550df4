// The card of one tool call.

import { createEffect, createMemo, For, on, Show, useContext } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { createOpenState } from "#renderer/timeline/tool/open.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import { isRefusal, parseOutput, progressOf } from "#renderer/workbench/tool/call.ts"
import { KnowledgeFindings } from "#renderer/workbench/tool/card/findings.tsx"
import { LoneCall } from "#renderer/workbench/tool/card/lone.ts"
import { makesImages, ProductFindings, productFindings } from "#renderer/workbench/tool/card/product/findings.tsx"
import { isEmptySummary, SummaryView } from "#renderer/workbench/tool/card/summary.tsx"
import { UploadDetails, uploadsOf } from "#renderer/workbench/tool/card/uploads.tsx"
import { type Label, localize } from "#renderer/workbench/tool/label.ts"
import { imageBillingText } from "#renderer/workbench/tool/summary/image-billing.ts"
import { INCOMPLETE } from "#renderer/workbench/tool/summary/labels.ts"
import { summarizeTool } from "#renderer/workbench/tool/summary/summary.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"
import { toolSentence } from "#renderer/workbench/tool/title/sentence.ts"
import "./card.css"

const IMAGES_MADE: Label = ["Image generated", "已生成图片", "已產生圖片"]

export function QuorvelTool(props: ToolRendererProps) {
  const { t, locale } = useI18n()
  const isLone = useContext(LoneCall)
  const output = createMemo(() => props.output && parseOutput(props.output))
  const summary = createMemo(() => summarizeTool(props.tool, output(), locale()))
  const uploads = createMemo(() => uploadsOf(props.tool, output()))
  const isIncomplete = () => isRefusal(output()) || Boolean(uploads()?.refused.length || uploads()?.untried.length)
  const findings = createMemo(() => productFindings(props.tool, props.input, output()))
  const hasSummary = () => Boolean(props.output) && !isEmptySummary(summary()) && !findings()?.scholars.length
  const steps = createMemo(() => progressOf(props.metadata).steps)
  const hasDetails = createMemo(() => steps().length > 0 || hasSummary() || findings() !== undefined)
  const hasImages = createMemo(() => Boolean(findings()?.images.length))
  const sentence = createMemo(() => {
    const { tool, input, status } = props
    const presentation = describeQuorvelTool(tool, input, locale())
    if (!presentation) return tool
    const running = isPending(status)
    // Replaces the warning about costs with the actual price.
    const outcome = makesImages(tool, input) && {
      ...(hasImages() && { title: localize(IMAGES_MADE, locale()) }),
      args: [imageBillingText(output(), locale(), running)]
    }
    return toolSentence(
      {
        tool,
        input,
        presentation: { ...presentation, ...outcome },
        running,
        total: uploads()?.taken ?? summary().total
      },
      locale()
    )
  })
  const [open, setOpen] = createOpenState({
    // Images and refusals are what the user wants to see, so they start expanded.
    get defaultOpen() {
      return props.defaultOpen || hasImages() || isIncomplete()
    },
    get open() {
      return props.open
    },
    onOpenChange(open) {
      props.onOpenChange?.(open)
      props.onContentRendered?.()
    }
  })
  createEffect(on(hasImages, (hasImages) => hasImages && setOpen(true), { defer: true }))

  function subtitle() {
    const draft = findings()?.slides
    return isPending(props.status) ? steps().at(-1) : draft && t(`quorvel.slides.${draft.stage}`)
  }
  const refusal = (
    <Show when={isIncomplete()}>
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
      <Show when={uploads()} fallback={hasSummary() && <SummaryView summary={summary()} />}>
        {(uploads) => <UploadDetails uploads={uploads()} />}
      </Show>
      <Show when={findings()}>{(findings) => <ProductFindings findings={findings()} />}</Show>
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
          subtitle: subtitle(),
          action: refusal
        }}
        open={open()}
        onOpenChange={setOpen}
        hideDetails={props.hideDetails}
      >
        <Show when={hasDetails()}>
          <Details />
        </Show>
      </BasicTool>
    </Show>
  )
}
