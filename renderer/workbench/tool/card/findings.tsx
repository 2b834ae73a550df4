import { createMemo, Show } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { knowledgeResults } from "#renderer/workbench/tool/announce/knowledge.ts"

/** A button that shows the passages in the panel. */
export function KnowledgeFindings(props: { title: string; input: JsonRecord; output: unknown; summary: ToolSummary }) {
  const { t } = useI18n()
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
