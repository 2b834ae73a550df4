// The cards of shell commands and of code-mode scripts.

import { type Accessor, createEffect, createMemo, on, Show, untrack } from "solid-js"
import { textOf } from "#common/json.ts"
import { divideLongText } from "#renderer/content/markdown/screen/long-text.ts"
import { revealCharacters } from "#renderer/kit/characters.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { CopyButton } from "#renderer/timeline/part/action.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { countOf, isPending } from "#renderer/timeline/tool/call.ts"
import { scriptResult, shellText } from "#renderer/timeline/tool/card/output.ts"
import { describeCall } from "#renderer/timeline/tool/info.ts"
import { ReturnedPictures } from "#renderer/timeline/tool/pictures.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** Can be opened while the command runs, to follow its output. */
export function ShellCard(props: ToolRendererProps) {
  const { t } = useLanguage()
  // Read once, without tracking: the command is animated only if the card was created while the
  // call was pending. A call that had already ended appears at once, and the end of the call
  // doesn't change the choice.
  const wasPending = untrack(() => isPending(props.status))
  // A failed command is still a completed call. The exit code is null if the command was stopped.
  const failure = () => {
    const code = props.metadata["exit"]
    if (code === null) return t("ui.tool.shell.stopped")
    // A count of 0 makes this false, which hides the label in the title line. An exit code of 2
    // gives the text with that code.
    return countOf(code) !== 0 && t("ui.tool.shell.exit", { code: countOf(code) })
  }
  // The command stands in the title line only while the card is closed, because the opened body
  // begins with the same command after a "$".
  const line = (open: Accessor<boolean>) => (
    <>
      <ToolTitle title={t("ui.tool.shell")} pending={isPending(props.status)} />
      <Show when={!open() && textOf(props.input["command"])}>
        {(command) => <ShellSubmessage text={revealCharacters(command())} animate={wasPending} />}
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

/** Shows the script, its result, and the tools that it calls. */
export function ScriptCard(props: ToolRendererProps) {
  const language = useLanguage()
  const info = () => describeCall(language, "execute", props.input, props.metadata)
  // Kept in a memo because the title line and the body both read it; the JSON is parsed once for
  // each new output.
  const result = createMemo(() => scriptResult(props.output ?? ""))
  const line = () => (
    <>
      <ToolTitle {...info()} pending={isPending(props.status)} />
      <Show when={result().failed}>
        <span data-slot="tool-failure">{language.t("ui.toolErrorCard.failed")}</span>
      </Show>
    </>
  )
  // The script "x" with the output {"ok":true,"logs":["a"],"value":2} gives "x", a blank line,
  // then "a" and "2" on lines of their own. Empty parts are dropped, so no gap is left behind.
  const text = () => [textOf(props.input["code"]), result().text].filter(Boolean).join("\n\n")
  // The pictures are placed outside the collapsible card, so they stay visible while it is closed.
  // The text isn't treated as live and therefore starts at its top.
  return (
    <>
      <BasicTool {...props} trigger={line} allowOpenWhilePending defer>
        <PrintedText text={text()} isLive={false} />
      </BasicTool>
      <ReturnedPictures files={props.attachments} />
    </>
  )
}

/**
 * The title attribute gives the whole command on hover.
 */
const ShellSubmessage = (props: { text: string; animate: boolean }) => (
  <code data-slot="shell-submessage" data-animate={flag(props.animate)} title={props.text}>
    {props.text}
  </code>
)

/** Output in a monospaced, scrollable box with a copy button. */
function PrintedText(props: { text: string; isLive: boolean }) {
  const { t } = useLanguage()
  // The text passed in may be computed anew on every read, as with shellText. The memo does that
  // once for the effect, the box and the copy button, and the effect runs only when the text
  // really differs.
  const text = createMemo(() => props.text)
  let region!: HTMLPreElement
  // Scrolls along with live output until the user scrolls up.
  let followsOutput = untrack(() => props.isLive)
  // Runs after the new text is in the page, so scrollHeight already includes it. Only the text is
  // tracked, as followsOutput is a plain variable that the scroll handler sets. In a box 200 high
  // with content of 1000, a scrollTop of 780 leaves 20 below and keeps following, while 700 leaves
  // 100 and stops it. Scrolling back to the end resumes it.
  createEffect(on(text, () => followsOutput && (region.scrollTop = region.scrollHeight)))
  return (
    <div data-slot="shell-output">
      <pre
        ref={region}
        data-slot="tool-output"
        data-scrollable=""
        role="region"
        tabIndex={0}
        aria-label={t("ui.scrollView.ariaLabel")}
        onScroll={() => (followsOutput = region.scrollHeight - region.scrollTop - region.clientHeight < 24)}
      >
        {divideLongText(text())}
      </pre>
      <CopyButton text={text()} />
    </div>
  )
}
