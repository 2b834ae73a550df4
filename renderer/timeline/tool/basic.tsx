// The frame of every tool card: one line, with details that open below it.

import { type Accessor, children, createEffect, createUniqueId, For, type JSX, Show, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { Collapsible } from "#renderer/kit/panel/collapsible.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { isPending, type ToolStatus } from "#renderer/timeline/tool/call.ts"
import { describeCall, inputChips, inputLabel, toolDisplayName, toolInfo } from "#renderer/timeline/tool/info.ts"
import { createDeferredOpen, createOpenState, type OpenStateProps } from "#renderer/timeline/tool/open.ts"
import { ReturnedPictures } from "#renderer/timeline/tool/pictures.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import "./basic.css"

export interface TriggerTitle {
  title: string
  subtitle?: string | undefined
  args?: readonly string[] | undefined
  /** Shown at the end of the line after the call has ended. */
  action?: JSX.Element
  titleClass?: string | undefined
  subtitleClass?: string | undefined
  argsClass?: string | undefined
}

export interface BasicToolProps extends OpenStateProps {
  status?: ToolStatus | undefined
  /** The content of the line. A function is called only once. */
  trigger: TriggerTitle | ((open: Accessor<boolean>) => JSX.Element)
  children?: JSX.Element
  hideDetails?: boolean | undefined
  forceOpen?: boolean | undefined
  /** The user can open the card but not close it. */
  locked?: boolean | undefined
  /** Renders the details only while the card is open. The card then assumes that there are some. */
  defer?: boolean | undefined
  animated?: boolean | undefined
  allowOpenWhilePending?: boolean | undefined
  clickable?: boolean | undefined
  triggerAsLink?: boolean | undefined
  triggerHref?: string | undefined
  onTriggerClick?: ((event: MouseEvent) => void) | undefined
  onTriggerKeyDown?: ((event: KeyboardEvent) => void) | undefined
  onSubtitleClick?: (() => void) | undefined
}

export function BasicTool(props: BasicToolProps) {
  const id = createUniqueId()
  const [open, setOpen] = createOpenState(props)
  const ready = createDeferredOpen(open)
  const details = children(() => (props.hideDetails || (props.defer && !ready()) ? undefined : props.children))
  const hasDetails = () => !props.hideDetails && (props.defer ? "children" in props : details.toArray().some(Boolean))
  const mayToggle = () => hasDetails() && (props.allowOpenWhilePending || !isPending(props.status))
  const hasArrow = () => mayToggle() && !props.locked
  const isLink = () => props.triggerAsLink || props.triggerHref
  const actsAsButton = () => isLink() && !props.triggerHref && props.clickable

  createEffect(() => props.forceOpen && !open() && setOpen(true))

  function click(event: MouseEvent) {
    props.onTriggerClick?.(event)
    if (mayToggle() && !(props.locked && open())) setOpen(!open())
  }

  const customTrigger = untrack(() => {
    const trigger = props.trigger
    return typeof trigger === "function" ? trigger(open) : undefined
  })

  return (
    <div data-component="tool" class="tool-collapsible" data-open={open()}>
      <Dynamic
        component={isLink() ? "a" : "div"}
        data-slot="tool-trigger"
        data-clickable={props.clickable || hasArrow() || undefined}
        data-hide-details={props.hideDetails || undefined}
        href={props.triggerHref}
        role={actsAsButton() ? "button" : undefined}
        tabIndex={actsAsButton() ? 0 : undefined}
        onClick={click}
        onKeyDown={(event: KeyboardEvent) => isLink() && props.onTriggerKeyDown?.(event)}
      >
        <div id={id} data-slot="tool-line">
          <Show when={typeof props.trigger !== "function" && props.trigger} fallback={customTrigger}>
            {(title) => (
              <ToolTitle {...title()} pending={isPending(props.status)} onSubtitleClick={props.onSubtitleClick} />
            )}
          </Show>
        </div>
        {/* The line may contain links and buttons, so it can't be a button itself. A click on the arrow bubbles to
            the line. */}
        <Show when={hasArrow()}>
          <button type="button" data-slot="tool-arrow" aria-expanded={open()} aria-labelledby={id}>
            <Collapsible.Arrow />
          </button>
        </Show>
      </Dynamic>
      <Show when={hasDetails() && (open() || props.animated)}>
        <div data-slot="tool-details" data-animated={flag(props.animated)} inert={!open()}>
          {details()}
        </div>
      </Show>
    </div>
  )
}

export const ToolTitle = (props: TriggerTitle & { pending?: boolean; onSubtitleClick?: (() => void) | undefined }) => (
  <>
    <span data-slot="tool-title" class={props.titleClass}>
      <TextShimmer text={props.title} active={props.pending ?? false} />
    </span>
    <Show when={props.subtitle}>
      <Subtitle class={props.subtitleClass} text={props.subtitle} onClick={props.onSubtitleClick} />
    </Show>
    <For each={props.args}>
      {(text) => (
        <code data-slot="tool-chip" class={props.argsClass} title={text}>
          {text}
        </code>
      )}
    </For>
    <Show when={!props.pending}>{props.action}</Show>
  </>
)

/** With `onClick` it looks like a link, and a click doesn't toggle the card. */
export function Subtitle(props: {
  text: string | undefined
  /** Shown while the pointer is over it. The text by default. */
  title?: string | undefined
  class?: string | undefined
  onClick?: (() => void) | undefined
}) {
  function click(event: MouseEvent) {
    if (!props.onClick) return
    event.stopPropagation()
    props.onClick()
  }
  return (
    <Dynamic
      component={props.onClick ? "button" : "span"}
      data-slot="tool-subtitle"
      class={props.class}
      title={props.title ?? props.text}
      onClick={click}
    >
      {props.text}
    </Dynamic>
  )
}

/** The card of tools that have none of their own. */
export function GenericTool(
  props: Pick<ToolRendererProps, "tool" | "input" | "metadata" | "status" | "hideDetails" | "attachments">
) {
  const language = useLanguage()
  const title = (): TriggerTitle =>
    toolInfo(props.tool)
      ? describeCall(language, props.tool, props.input, props.metadata)
      : {
          title: language.t("ui.basicTool.called", { tool: toolDisplayName(props.tool, props.metadata) }),
          subtitle: inputLabel(props.input),
          args: inputChips(props.input)
        }
  return (
    <>
      <BasicTool status={props.status} hideDetails={props.hideDetails} trigger={title()} />
      <ReturnedPictures files={props.attachments} />
    </>
  )
}

/** The server replaces a call that names no tool or has invalid arguments by a call of the tool "invalid". */
export function InvalidTool(props: ToolRendererProps) {
  const { t } = useLanguage()
  return <BasicTool status={props.status} hideDetails trigger={{ title: t("quorvel.sessionTool.invalid") }} />
}
