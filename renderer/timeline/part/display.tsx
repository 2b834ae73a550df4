// Draws the parts of an answer, and chooses the card for each tool call.

import { Match, Show, splitProps, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { isRecord, textOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import type { PartProps } from "#renderer/timeline/part/props.ts"
import { ReasoningPartDisplay, TextPartDisplay } from "#renderer/timeline/part/text.tsx"
import { GenericTool } from "#renderer/timeline/tool/basic.tsx"
import { isPending, isTooLong, metadataOf } from "#renderer/timeline/tool/call.ts"
import { builtInCards } from "#renderer/timeline/tool/card/built-in.ts"
import { ToolErrorCard } from "#renderer/timeline/tool/error-card.tsx"
import { describeCall } from "#renderer/timeline/tool/info.ts"
import { OverwrittenByCall } from "#renderer/timeline/tool/overwritten.tsx"
import { ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"

for (const [name, render] of Object.entries(builtInCards)) ToolRendererRegistry.register({ name, render })

/** Renders any part of an answer. Parts of other types, such as snapshots, are only for the server. */
export const PartDisplay = (props: PartProps) => (
  <Switch>
    <Match when={props.part.type === "text" && props.part}>
      {(part) => <TextPartDisplay {...props} part={part()} />}
    </Match>
    <Match when={props.part.type === "reasoning" && props.part}>
      {(part) => <ReasoningPartDisplay {...props} part={part()} />}
    </Match>
    <Match when={props.part.type === "tool" && props.part}>
      {(part) => <ToolPartDisplay {...props} part={part()} />}
    </Match>
  </Switch>
)

/** Renders a call with its registered card, and a failed call with the error card. */
function ToolPartDisplay(props: PartProps<ToolPart>) {
  const [cardProps] = splitProps(props, [
    "cardKey",
    "earlierEdits",
    "hideDetails",
    "defaultOpen",
    "virtualizeDiff",
    "onContentRendered",
    "onOpenFile",
    "onOpenInApp",
    "filePresentation",
    "loadFile",
    "getFileContent"
  ])
  const { t } = useLanguage()
  const result = () => (props.part.state.status === "completed" ? props.part.state : undefined)
  return (
    <div
      data-component="tool-part"
      data-timeline-part-id={props.part.id}
      data-tool={props.part.tool}
      data-status={props.part.state.status}
    >
      <Show when={props.part.state.status !== "error"} fallback={<FailedCall {...props} />}>
        <Dynamic
          component={ToolRendererRegistry.find(props.part.tool)?.render ?? GenericTool}
          {...cardProps}
          tool={props.part.tool}
          status={props.part.state.status}
          input={props.part.state.input}
          metadata={metadataOf(props.part)}
          output={result()?.output}
          attachments={result()?.attachments}
          sessionID={props.part.sessionID}
          revision={props.part.id}
          open={props.toolOpen}
          onOpenChange={props.onToolOpenChange}
          deferContent={props.deferToolContent}
        />
        {/* The card of a file says it itself. */}
        <Show when={props.part.tool !== "read" && isTooLong(metadataOf(props.part))}>
          <div data-slot="tool-note">{t("ui.tool.tooLong")}</div>
        </Show>
      </Show>
      <CallNote part={props.part} />
      <OverwrittenByCall part={props.part} />
    </div>
  )
}

const maxNames = 5

/** Says what the call waits for, or that the changes of this call can't be undone. */
function CallNote(props: { part: ToolPart }) {
  const { t, intl } = useLanguage()
  const listNames = (names: unknown) => {
    const all = Array.isArray(names) ? names.map(textOf) : []
    return new Intl.ListFormat(intl()).format(all.slice(0, maxNames)) + (all.length > maxNames ? " …" : "")
  }
  const note = () => {
    const snapshot = props.part.metadata?.["snapshot"]
    if (snapshot === "failed") return t("ui.messagePart.snapshot.failed")
    if (isRecord(snapshot)) return t("ui.messagePart.snapshot.unsaved", { names: listNames(snapshot["unsaved"]) })
    if (!isPending(props.part.state.status)) return undefined
    const command = textOf(metadataOf(props.part)["waitsFor"])
    if (command) return t("ui.messagePart.waitsFor", { command })
    return snapshot === "saving" && t("ui.messagePart.snapshot.saving")
  }
  return (
    <Show when={note()}>
      <div data-slot="tool-note" role="status">
        {note()}
      </div>
    </Show>
  )
}

function FailedCall(props: PartProps<ToolPart>) {
  const data = useData()
  const language = useLanguage()
  const input = () => props.part.state.input
  const info = () => describeCall(language, props.part.tool, input(), metadataOf(props.part))
  const openChild = () => {
    const child = props.part.tool === "task" ? textOf(metadataOf(props.part)["sessionId"]) : ""
    const navigate = data.navigateToSession
    return child && navigate ? () => navigate(child) : undefined
  }
  return (
    <ToolErrorCard
      tool={props.part.tool}
      failure={props.part.state.status === "error" ? props.part.state : { error: "" }}
      title={ToolRendererRegistry.find(props.part.tool)?.label?.(input(), language) ?? info().title}
      subtitle={info().subtitle}
      href={props.part.tool === "webfetch" ? textOf(input()["url"]) : undefined}
      onSubtitleClick={openChild()}
      defaultOpen={props.defaultOpen}
      open={props.toolOpen}
      onOpenChange={props.onToolOpenChange}
    />
  )
}
