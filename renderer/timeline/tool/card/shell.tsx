import { type Accessor, createEffect, createMemo, on, Show, untrack } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { flag } from "#renderer/kit/part.ts"
import { divideLongText } from "#renderer/review/markdown/screen/long-text.ts"
import { CopyButton } from "#renderer/timeline/part/action.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { countOf, isPending, textOf } from "#renderer/timeline/tool/call.ts"
import { shellText } from "#renderer/timeline/tool/card/output.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** It opens while the command runs, to be watched. */
export function ShellCard(props: ToolRendererProps) {
  const { t } = useI18n()
  const pendingAtBirth = untrack(() => isPending(props.status))
  // A command that fails is still a completed call; one that was stopped has null for its code.
  const failure = () => {
    const code = props.metadata["exit"]
    if (code === null) return t("ui.tool.shell.stopped")
    return countOf(code) !== 0 && t("ui.tool.shell.exit", { code: countOf(code) })
  }
  const line = (open: Accessor<boolean>) => (
    <>
      <ToolTitle title={t("ui.tool.shell")} pending={isPending(props.status)} />
      <Show when={!open() && textOf(props.input["command"])}>
        {(command) => <ShellSubmessage text={command()} animate={pendingAtBirth} />}
      </Show>
      <Show when={failure()}>{(text) => <span data-slot="tool-failure">{text()}</span>}</Show>
    </>
  )
  return (
    <BasicTool {...props} trigger={line} allowOpenWhilePending defer>
      <PrintedText text={shellText(props)} isLive={isPending(props.status)} />
    </BasicTool>
  )
}

const ShellSubmessage = (props: { text: string; animate: boolean }) => (
  <code data-slot="shell-submessage" data-animate={flag(props.animate)} title={props.text}>
    {props.text}
  </code>
)

/** In the letters of a terminal, to be read, scrolled and copied. */
export function PrintedText(props: { text: string; isLive: boolean }) {
  const { t } = useI18n()
  const text = createMemo(() => props.text)
  let region!: HTMLPreElement
  // Live output is followed until the user scrolls away from its end.
  let follows = untrack(() => props.isLive)
  createEffect(on(text, () => follows && (region.scrollTop = region.scrollHeight)))
  return (
    <div data-slot="shell-output">
      <pre
        ref={region}
        data-slot="tool-output"
        data-scrollable=""
        role="region"
        tabIndex={0}
        aria-label={t("ui.scrollView.ariaLabel")}
        onScroll={() => (follows = region.scrollHeight - region.scrollTop - region.clientHeight < 24)}
      >
        {divideLongText(text())}
      </pre>
      <CopyButton text={text()} />
    </div>
  )
}
