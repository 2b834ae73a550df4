import { createMemo, For, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { ToolPart } from "#common/records/message.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { AnimatedCountList } from "#renderer/timeline/part/count-list.tsx"
import { PartDisplay } from "#renderer/timeline/part/display.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending, isTooLong, metadataOf } from "#renderer/timeline/tool/call.ts"
import { describeToolError } from "#renderer/timeline/tool/error-text.ts"
import { contextToolSummary, contextToolTrigger } from "#renderer/timeline/tool/lookup-text.ts"
import { toolGroup, type ToolGroupProps } from "#renderer/timeline/tool/registry.ts"

/** Shows consecutive calls in one row, with the registered component for their group if there is one. */
export function RegisteredToolGroup(props: ToolGroupProps) {
  const data = useData()
  const definition = createMemo(() => props.parts[0] && toolGroup(props.parts[0])?.definition)
  return (
    <Show when={definition()} fallback={<ContextToolGroup {...props} />} keyed>
      {(definition) => (
        <Dynamic component={definition.render} {...props}>
          <For each={props.parts}>
            {(part) => (
              <Show when={data.store.message[part.sessionID]?.findLast(({ id }) => id === part.messageID)}>
                {(message) => (
                  <PartDisplay
                    part={part}
                    message={message()}
                    deferToolContent
                    onContentRendered={props.onSizeChange}
                  />
                )}
              </Show>
            )}
          </For>
        </Dynamic>
      )}
    </Show>
  )
}

/** Shows consecutive reads, searches and listings as one line with counts. */
function ContextToolGroup(props: ToolGroupProps) {
  const { t } = useLanguage()
  const pending = createMemo(() => props.busy || props.parts.some((part) => isPending(part.state.status)))
  const counts = createMemo(() => {
    const summary = contextToolSummary(props.parts)
    const kinds = ["read", "search", "list"] as const
    return kinds.map((kind) => ({ key: `ui.messagePart.context.${kind}` as const, count: summary[kind] }))
  })

  function onOpenChange(open: boolean) {
    props.onOpenChange?.(open)
    props.onSizeChange?.()
  }

  const line = () => (
    <>
      <ToolTitle
        title={t(pending() ? "ui.sessionTurn.status.gatheringContext" : "ui.sessionTurn.status.gatheredContext")}
        pending={pending()}
      />
      <AnimatedCountList items={counts()} />
    </>
  )

  return (
    <div data-component="context-tool-group" data-timeline-part-ids={props.parts.map((part) => part.id).join(",")}>
      <BasicTool trigger={line} open={props.open} onOpenChange={onOpenChange} defer>
        <div data-slot="tool-list">
          <For each={props.parts}>{(part) => <ContextLine part={part} />}</For>
        </div>
      </BasicTool>
    </div>
  )
}

function ContextLine(props: { part: ToolPart }) {
  const data = useData()
  const language = useLanguage()
  const title = createMemo(() => contextToolTrigger(props.part, language, data.directory))
  const failure = () => props.part.state.status === "error" && describeToolError(language, props.part.state)
  return (
    <div data-slot="tool-line">
      <ToolTitle {...title()} pending={isPending(props.part.state.status)} />
      <Show when={failure()}>
        {(failure) => (
          <span data-slot="tool-failure" title={failure().fullText}>
            {failure().reason}
          </span>
        )}
      </Show>
      <Show when={isTooLong(metadataOf(props.part))}>
        <span>{language.t("ui.tool.tooLong")}</span>
      </Show>
    </div>
  )
}
