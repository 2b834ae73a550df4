// The cards of an attached file and of a comment, in the message box and in a sent message.

import { createSignal, onCleanup, onMount, type ParentProps } from "solid-js"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import "./card.css"

interface CardProps {
  active?: boolean | undefined
  /** As wide as its container. */
  wide?: boolean | undefined
  onClick?: (() => void) | undefined
}

interface AttachmentCardProps extends CardProps, ParentProps {
  title: string
  /**
   * Adds the button role and a tab stop. `onClick` is called on a click even without it, so set
   * both together.
   */
  clickable?: boolean | undefined
  surface?: "base" | undefined
  /**
   * Becomes the browser's own `title` tooltip, unlike the `Tooltip` around a `CommentCard`.
   */
  hover?: string | undefined
  /**
   * Receives the element that holds the title, so that a parent can measure it.
   */
  titleRef?: (element: HTMLElement) => void
}

interface FileRange {
  path: string
  selection?: { startLine: number; endLine: number } | undefined
}

interface CommentCardProps extends CardProps, FileRange {
  comment: string
  /** While the comment is truncated, a tooltip shows `title`, or else the comment. */
  tooltip?: boolean | undefined
  title?: string | undefined
}

export function AttachmentCard(props: AttachmentCardProps) {
  // The card is a `div`, so the browser doesn't turn Enter or Space into a click as it does for a
  // real button.
  function pressByKey(event: KeyboardEvent) {
    if (event.key !== "Enter" && event.key !== " ") return
    // Without this, Space would also scroll the page.
    event.preventDefault()
    props.onClick?.()
  }
  return (
    <div
      data-component="attachment-card-v2"
      data-active={props.active || undefined}
      data-clickable={props.clickable || undefined}
      data-wide={props.wide || undefined}
      data-surface={props.surface}
      title={props.hover}
      role={props.clickable ? "button" : undefined}
      tabIndex={props.clickable ? 0 : undefined}
      onClick={() => props.onClick?.()}
      onKeyDown={pressByKey}
    >
      <span data-slot="attachment-card-v2-title" ref={(element) => props.titleRef?.(element)}>
        {props.title}
      </span>
      <span data-slot="attachment-card-v2-subtitle">{props.children}</span>
    </div>
  )
}

/**
 * Shows the comment as the card's title and the file with its lines below. The tooltip works only
 * if `tooltip` is set and the title is cut off at the moment.
 */
export function CommentCard(props: CommentCardProps) {
  const [isTruncated, setTruncated] = createSignal(false)

  // The tooltip renders its child again when it is switched on, so each title element is observed separately.
  function observeTruncation(title: HTMLElement) {
    // The text is cut off when it needs more room than the box has, such as 320 px of text in 200
    // px. A title that has left the document measures 0 for both, which would wrongly reset the
    // signal, so it is skipped.
    const measure = () => title.isConnected && setTruncated(title.scrollWidth > title.clientWidth)
    // Waiting for the next frame keeps a change of the tooltip out of the observer's own callback,
    // where a new resize could cause a loop error.
    const observer = new ResizeObserver(() => requestAnimationFrame(measure))
    onMount(() => {
      observer.observe(title)
      // A font that loads late changes the width of the text but not necessarily of its box, so
      // the observer alone could miss it.
      void document.fonts.ready.then(measure)
    })
    onCleanup(() => observer.disconnect())
  }

  return (
    <Tooltip
      value={props.title ?? props.comment}
      placement="top"
      openDelay={1000}
      inactive={!props.tooltip || !isTruncated()}
      class={props.wide ? "qv-wide-card" : undefined}
      contentStyle={{ "white-space": "pre-wrap" }}
    >
      <AttachmentCard
        title={props.comment}
        surface="base"
        active={props.active}
        wide={props.wide}
        clickable={Boolean(props.onClick)}
        onClick={props.onClick}
        titleRef={observeTruncation}
      >
        <FileLines path={props.path} selection={props.selection} />
      </AttachmentCard>
    </Tooltip>
  )
}

export const FileLines = (props: FileRange) => (
  <>
    <FileIcon node={{ path: props.path, type: "file" }} />
    <span data-slot="file-lines-name">{getFilename(props.path)}</span>
    <span data-slot="file-lines-range">{lineSuffix(props.selection)}</span>
  </>
)

export function lineSuffix(selection: FileRange["selection"]) {
  if (!selection) return ""
  const { startLine, endLine } = selection
  return startLine === endLine ? `:${startLine}` : `:${startLine}-${endLine}`
}
