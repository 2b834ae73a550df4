/*
 * Renders a failed tool call as an error card. The failure is turned into a short reason for the
 * title line and a longer body, which can be opened if it has any text. The properties are split
 * three ways: those of the error, those that control opening, and the rest, which go to the
 * surrounding card.
 */
import { type ComponentProps, createMemo, Show, splitProps } from "solid-js"
import { divideLongText } from "#renderer/content/markdown/screen/long-text.ts"
import { Card } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { CopyButton } from "#renderer/timeline/part/action.tsx"
import { BasicTool, Subtitle } from "#renderer/timeline/tool/basic.tsx"
import { describeToolError, type FailedState } from "#renderer/timeline/tool/error-text.ts"
import { describeCall } from "#renderer/timeline/tool/info.ts"
import { WebLink } from "#renderer/timeline/tool/link.tsx"
import { createOpenState, type OpenStateProps } from "#renderer/timeline/tool/open.ts"
import "./error-card.css"

/**
 * The div's own title attribute is left out, because here title is the heading of the card.
 */
interface ToolErrorCardProps extends OpenStateProps, Omit<ComponentProps<"div">, "title"> {
  tool: string
  failure: FailedState
  title?: string | undefined
  /** The file, address or command of the call, shown after the reason. */
  subtitle?: string | undefined
  /**
   * Takes precedence: with an address the subtitle is a link and onSubtitleClick isn't used.
   */
  href?: string | undefined
  onSubtitleClick?: (() => void) | undefined
}

export function ToolErrorCard(props: ToolErrorCardProps) {
  const language = useLanguage()
  // Splitting keeps the properties reactive, which plain destructuring would not.
  const [own, state, card] = splitProps(
    props,
    ["tool", "failure", "title", "subtitle", "href", "onSubtitleClick"],
    ["defaultOpen", "open", "onOpenChange"]
  )
  const [open, setOpen] = createOpenState(state)
  const text = createMemo(() => describeToolError(language, own.failure))

  const line = () => (
    <>
      <Icon name="circle-ban-sign" size="small" />
      <span data-slot="tool-title">{own.title ?? describeCall(language, own.tool).title}</span>
      <span data-slot="tool-error-reason">{text().reason}</span>
      <Show when={own.subtitle}>
        <Show when={own.href} fallback={<Subtitle text={own.subtitle} onClick={own.onSubtitleClick} />}>
          {(href) => <WebLink href={href()} text={own.subtitle} />}
        </Show>
      </Show>
    </>
  )

  // The remaining properties are spread last, so a caller can override the attributes before them.
  // Without a body the details are hidden, and the copy button with them.
  return (
    <Card variant="error" data-kind="tool-error-card" data-tool={own.tool} data-open={open()} {...card}>
      <BasicTool trigger={line} open={open()} onOpenChange={setOpen} hideDetails={!text().body} defer>
        <p data-slot="tool-error-body">{divideLongText(text().body)}</p>
        <CopyButton text={text().fullText} label={language.t("ui.toolErrorCard.copyError")} />
      </BasicTool>
    </Card>
  )
}
