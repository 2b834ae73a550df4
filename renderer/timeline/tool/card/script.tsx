/*
 * Renders the card of a script call, whose output is parsed once and then feeds both the title
 * line and the body. The title line describes the call and adds a failure label if the parsed
 * record reports an error. The body shows the script, and below it the logs and result.
 */
import { createMemo, Show } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending, textOf } from "#renderer/timeline/tool/call.ts"
import { scriptResult } from "#renderer/timeline/tool/card/output.ts"
import { PrintedText } from "#renderer/timeline/tool/card/shell.tsx"
import { getToolInfo } from "#renderer/timeline/tool/info.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** A script of the agent: which tools it calls, and below it the script with what came of it. */
export function ScriptCard(props: ToolRendererProps) {
  const i18n = useI18n()
  const info = () => getToolInfo(i18n, "execute", props.input, props.metadata)
  const result = createMemo(() => scriptResult(props.output ?? ""))
  const line = () => (
    <>
      <ToolTitle {...info()} pending={isPending(props.status)} />
      <Show when={result().failed}>
        <span data-slot="tool-failure">{i18n.t("ui.toolErrorCard.failed")}</span>
      </Show>
    </>
  )
  // Empty parts are dropped before joining, so a script without output isn't followed by a blank
  // gap.
  const text = () => [textOf(props.input["code"]), result().text].filter(Boolean).join("\n\n")
  return (
    <BasicTool {...props} trigger={line} allowOpenWhilePending defer>
      <PrintedText text={text()} isLive={false} />
    </BasicTool>
  )
}
