// Watches the open session for calls of product tools. The first one loads their cards and the announcer.

import { type Accessor, batch, createEffect, createMemo, createSignal, on, type ParentProps, Show } from "solid-js"
import type { Part, ToolPart } from "#common/records/message.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { BasicTool, GenericTool } from "#renderer/timeline/tool/basic.tsx"
import { type ToolRendererProps, ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { createToolAnnouncer } from "#renderer/workbench/tool/announce/announcer.ts"

const [announcerModule, setAnnouncerModule] = createSignal<{ createToolAnnouncer: typeof createToolAnnouncer }>()
const [isLoading, setLoading] = createSignal(false)

/** Wraps a session's page. */
export function SessionToolsProvider(props: ParentProps) {
  const { state } = useShell()
  watchSessionTools(() => state.conversationID)
  return <>{props.children}</>
}

/**
 * The workbench switches sessions one frame later than the page, and ignores events of other sessions than its own. So
 * calls are only reported when `workbenchSession` matches.
 */
export function watchSessionTools(workbenchSession: Accessor<string>) {
  const data = useData()
  const { intl } = useLanguage()
  const sessionID = createMemo(() => data.sessionID)
  // The announcer depends on single fields of the calls, so it needs the reactive parts from the store.
  const calls = createMemo(
    () => {
      const { messages, parts } = readConversation(data.store, sessionID())
      const callingMessages = messages.filter(({ id }) => parts[id]?.some(isProductCall))
      return callingMessages.flatMap(({ id }) => data.store.part[id]?.filter(isProductCall) ?? [])
    },
    [],
    { equals: sameItems }
  )

  createEffect(on(calls, (calls) => calls.length > 0 && void loadTools(calls)))
  createEffect(
    on(sessionID, (id) => {
      const openedAt = Date.now()
      const reportedCalls = createMemo(() => (workbenchSession() === id ? calls() : []))
      createEffect(
        on(announcerModule, (tools) => tools?.createToolAnnouncer({ calls: reportedCalls, openedAt, locale: intl }))
      )
    })
  )
}

const isProductCall = (part: Part): part is ToolPart => part.type === "tool" && part.tool.startsWith("quorvel_")

async function loadTools(calls: readonly ToolPart[]) {
  if (announcerModule()) return
  for (const { tool: name } of calls)
    if (!ToolRendererRegistry.find(name))
      ToolRendererRegistry.register({ name, render: LoadingTool, label: loadingLabel })
  if (isLoading()) return
  setLoading(true)
  const [cards, announcer] =
    (await Promise.all([
      import("#renderer/workbench/tool/register.ts"),
      import("#renderer/workbench/tool/announce/announcer.ts")
    ]).catch(logFailure("load the cards of the product tools"))) ?? []
  batch(() => {
    cards?.registerQuorvelSessionTools()
    setAnnouncerModule(announcer)
    setLoading(false)
  })
}

// While the cards are loading, a call is an empty row of the same height. Its raw name would only flash.
const loadingLabel = () => (isLoading() ? "" : undefined)
const LoadingTool = (props: ToolRendererProps) => (
  <Show when={isLoading()} fallback={<GenericTool {...props} />}>
    <BasicTool trigger={{ title: "" }} />
  </Show>
)
