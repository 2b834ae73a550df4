// The card of one tool call.

import { type Accessor, createContext, createEffect, createMemo, For, on, Show, useContext } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { createOpenState } from "#renderer/timeline/tool/open.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import { knowledgeResults } from "#renderer/workbench/tool/announce/knowledge.ts"
import { hasBrokenOff } from "#renderer/workbench/tool/announce/scholar.ts"
import { isRefusal, parseOutput, progressOf } from "#renderer/workbench/tool/call.ts"
import { makesImages, ProductFindings, productFindings } from "#renderer/workbench/tool/card/product/findings.tsx"
import { UploadDetails, uploadsOf } from "#renderer/workbench/tool/card/uploads.tsx"
import { COLON, type Label, localize } from "#renderer/workbench/tool/label.ts"
import { imageBillingText } from "#renderer/workbench/tool/summary/image-billing.ts"
import { INCOMPLETE } from "#renderer/workbench/tool/summary/labels.ts"
import { summarizeTool } from "#renderer/workbench/tool/summary/summary.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"
import { toolSentence } from "#renderer/workbench/tool/title/sentence.ts"
import "./card.css"

const IMAGES_MADE: Label = ["Image generated", "已生成图片", "已產生圖片"]

/**
 * Parses the output once and derives the summary, the uploads and the findings from it. These
 * decide the sentence in the title, whether there are details, and whether the card opens by
 * itself. The values are memos or functions, so they follow the props while the call is running.
 */
export function QuorvelTool(props: ToolRendererProps) {
  const { t, intl } = useLanguage()
  const { webProducts: hasCloud = false } = usePlatform()
  // Outside a LatexToolGroup the context's default returns false, so the card keeps its own row.
  const isSingleCall = useContext(SingleCallContext)
  const output = createMemo(() => props.output && parseOutput(props.output))
  const summary = createMemo(() => summarizeTool(props.tool, output(), intl()))
  const uploads = createMemo(() => uploadsOf(props.tool, output(), props.metadata))
  // Covers calls whose status alone looks like a success: refusals, conversations that broke off,
  // and uploads in which at least one file was refused or skipped. Three uploaded files and one
  // skipped file still count as incomplete.
  const isIncomplete = () =>
    isRefusal(output()) ||
    hasBrokenOff(props.tool, output()) ||
    Boolean(uploads()?.refused.length || uploads()?.skipped.length)
  const findings = createMemo(() => productFindings(props.tool, props.input, output()))
  // The summary is left out if the findings list scholars. Without findings the length is
  // undefined, so the last condition holds.
  const hasSummary = () => Boolean(props.output) && !isEmptySummary(summary()) && !findings()?.scholars.length
  const steps = createMemo(() => progressOf(props.metadata).steps.map((step) => translateMessage(t, step)))
  // Decides whether the row can be expanded, and also whether a single call in a group may drop
  // its row.
  const hasDetails = createMemo(() => steps().length > 0 || hasSummary() || findings() !== undefined)
  const hasImages = createMemo(() => Boolean(findings()?.images.length))
  const sentence = createMemo(() => {
    const { tool, input, status } = props
    const presentation = describeQuorvelTool(tool, input, intl(), hasCloud)
    // A tool without a description is shown under its raw name.
    if (!presentation) return tool
    const running = isPending(status)
    // Replaces the warning about costs with the actual price.
    const outcome = makesImages(tool, input) && {
      ...(hasImages() && { title: localize(IMAGES_MADE, intl()) }),
      args: [imageBillingText(output(), intl(), running)]
    }
    // `outcome` is spread last, so its title and arguments replace those of the description. For
    // tools that make no images it's false, and spreading false adds nothing. The title changes
    // only once images exist, while the billing text is already set during the run. A count of 0
    // uploaded files is kept, because `??` falls back to the summary's total only for null and
    // undefined.
    return toolSentence(
      {
        tool,
        input,
        presentation: { ...presentation, ...outcome },
        running,
        total: uploads()?.uploadedCount ?? summary().total
      },
      intl()
    )
  })
  // Images and refusals are what the user wants to see, so they are expanded.
  const opensItself = createMemo(() => hasImages() || isIncomplete())
  // The options are getters so that they read the current props each time. Plain values would stay
  // as they were when the card was created.
  const [open, setOpen] = createOpenState({
    get defaultOpen() {
      return props.defaultOpen || opensItself()
    },
    get open() {
      return props.open
    },
    onOpenChange(open) {
      props.onOpenChange?.(open)
      props.onContentRendered?.()
    }
  })
  // `defaultOpen` covers the state at creation, so the first run is deferred. Later the card opens
  // only when the memo changes from false to true. A card that the user closes stays closed while
  // the value remains true, and a change back to false closes nothing.
  createEffect(on(opensItself, (opensItself) => opensItself && setOpen(true), { defer: true }))

  // A pending call shows its latest step, or nothing if it has reported none. Afterwards only a
  // slide draft has a subtitle, which is its stage.
  function subtitle() {
    const draft = findings()?.slides
    return isPending(props.status) ? steps().at(-1) : draft && t(`quorvel.slides.${draft.stage}`)
  }
  const incompleteNote = (
    <Show when={isIncomplete()}>
      <span data-slot="tool-failure">{localize(INCOMPLETE, intl())}</span>
    </Show>
  )

  // Uploads take the place of the summary, which is only the fallback. In a group with a single
  // call the "tool-list" slot is omitted, because LatexToolGroup already wraps its children in an
  // element with that slot.
  const Details = () => (
    <section
      data-component="tool-summary"
      data-slot={isSingleCall() ? undefined : "tool-list"}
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

  // A single call in a group shows its bare details. If it has none, it keeps the row, as the
  // group would otherwise expand to nothing.
  return (
    <Show when={!isSingleCall() || !hasDetails()} fallback={<Details />}>
      <BasicTool
        status={props.status}
        trigger={{
          title: sentence(),
          titleClass: "tool-sentence",
          subtitle: subtitle(),
          action: incompleteNote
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

/** A button that shows the passages in the panel. */
function KnowledgeFindings(props: { title: string; input: JsonRecord; output: unknown; summary: ToolSummary }) {
  const { t } = useLanguage()
  // Undefined if the output has no list of items. The button is then hidden, just as it is for a
  // list without usable passages.
  const knowledge = createMemo(() => knowledgeResults(props.output, props.input["query"]))
  // Sent without an operation id, because the panel of a dismissed call would not open again.
  const show = () =>
    sendEvent("quorvel:tool-result", {
      module: "knowledge",
      title: props.title,
      summary: props.summary,
      knowledge: knowledge()
    })
  return (
    <Show when={knowledge()?.items.length}>
      <Button variant="ghost-accent" size="compact" icon="sidebar-right" onClick={show}>
        {t("quorvel.knowledgeResults.open")}
      </Button>
    </Show>
  )
}

/**
 * The line about shown items appears only if some are missing: a total of 30 with 5 items shows
 * it, a total of 5 with 5 items doesn't. The values and the note are translated here, but labels
 * and items are displayed as they arrive.
 */
function SummaryView(props: { summary: ToolSummary }) {
  const { t, intl } = useLanguage()
  const facts = () => props.summary.fields.map(({ label, value }) => ({ label, value: translateMessage(t, value) }))
  return (
    <>
      <Show when={props.summary.fields.length > 0}>
        <p data-slot="facts">{factsLine(facts(), intl())}</p>
      </Show>
      <Show when={(props.summary.total ?? 0) > props.summary.items.length && props.summary.total}>
        {(total) => <p>{t("quorvel.sessionTool.shown", { total: total(), shown: props.summary.items.length })}</p>}
      </Show>
      <Show when={props.summary.items.length > 0}>
        <ul>
          <For each={props.summary.items}>{(item) => <li>{item}</li>}</For>
        </ul>
      </Show>
      <Show when={props.summary.note}>{(note) => <p>{translateMessage(t, note())}</p>}</Show>
    </>
  )
}

/**
 * The total is ignored, so a summary with nothing but a total counts as empty. QuorvelTool passes
 * that number to the sentence instead.
 */
const isEmptySummary = ({ fields, items, note }: ToolSummary) => fields.length + items.length === 0 && !note

function factsLine(fields: ToolSummary["fields"], locale: string) {
  // Removes the full stop of a value that is a sentence.
  const facts = fields.map(({ label, value }) => label + localize(COLON, locale) + value.replace(/[。.]$/, ""))
  // The separator and the final stop follow the language. With the values "Done." and "3", the
  // first loses its stop, so the English line has a semicolon between the facts and one full stop
  // at the end.
  return facts.join(localize(["; ", "；", "；"], locale)) + localize([".", "。", "。"], locale)
}

/** True inside a group with a single call. The group's row already shows the same text as the card's title. */
export const SingleCallContext = createContext<Accessor<boolean>>(() => false)
