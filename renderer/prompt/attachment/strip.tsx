// The attachments and comments that are sent with a prompt, shown above its text.

import { createEffect, createMemo, For, on, type ParentProps, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { scrollSideways } from "#renderer/kit/scroll/sideways.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { AttachmentCard, CommentCard, FileLines, lineSuffix } from "#renderer/prompt/attachment/card.tsx"
import { Thumbnail } from "#renderer/prompt/attachment/thumbnail.tsx"
import { typeLabel } from "#renderer/prompt/attachment/type-label.ts"
import type { PromptContextItem } from "#renderer/prompt/state/items.ts"
import type { ImagePart } from "#renderer/prompt/state/parts.ts"
import "./strip.css"

/**
 * Used for comments and context items. The tooltips of attachments keep the default delay.
 */
const TOOLTIP_DELAY_MS = 800

/**
 * Shows comments first, then attachments, then files that are still being read. If all three lists
 * are empty, not even the list element is rendered.
 */
export function PromptInputAttachments(props: {
  attachments: readonly ImagePart[]
  /** The names of files that are still being read. */
  reading?: readonly string[]
  comments?: readonly PromptContextItem[]
  /**
   * Compared with an item's `key`, which is also what `onCommentClick` receives, and not with its
   * `commentID`.
   */
  activeCommentID?: string | undefined
  /** Shows squares in several rows, with their names below, instead of one row of cards. */
  tiles?: boolean
  /**
   * Called only for images whose blob has a URL. Other files aren't buttons.
   */
  onAttachmentClick: (attachment: ImagePart) => void
  /**
   * Gets the part's id. The row disappears once the owner takes that part out of `attachments`.
   */
  onAttachmentRemove: (id: string) => void
  onCommentClick?: (key: string) => void
  onCommentRemove?: (key: string) => void
}) {
  // Every keystroke copies the prompt's parts. Keyed by id, so that images don't load again.
  const ids = () => props.attachments.map(({ id }) => id)
  const comments = () => props.comments ?? []
  const reading = () => props.reading ?? []
  // A memo passes on only a changed number, so a keystroke that copies the parts doesn't scroll
  // the row. Comments aren't counted, because they stand at the front and scrolling to the end
  // would hide a new one.
  const fileCount = createMemo(() => props.attachments.length + reading().length)
  // Set when the list is rendered, so it is undefined while there is nothing to show. On the first
  // run of the effect below, `before` defaults to `now`, so nothing scrolls. If the count then
  // grows from 0 to 1, Solid renders the list before it runs the effect.
  let strip!: HTMLUListElement

  // Shows what was just attached, which is added at the end.
  createEffect(on(fileCount, (now, before = now) => now > before && strip.scrollTo({ left: strip.scrollWidth })))

  // The rows of attachments are keyed by the id, and each looks up its current part. The inner
  // `Show` isn't keyed, so a copied part with the same id updates its row instead of building a
  // new one. Ids must be unique, because `find` returns the first match for each. The comment
  // cards don't ask for their own tooltip, since the one around them already shows the comment.
  return (
    <Show when={props.attachments.length + comments().length + reading().length > 0}>
      <ul ref={strip} data-component="prompt-attachments" data-tiles={flag(props.tiles)} onWheel={scrollSideways}>
        <For each={comments()}>
          {(item) => (
            <Removable name={item.comment ?? item.path} onRemove={() => props.onCommentRemove?.(item.key)}>
              <Tooltip
                value={item.comment}
                placement="top"
                openDelay={TOOLTIP_DELAY_MS}
                contentStyle={{ "max-width": "300px" }}
              >
                <CommentCard
                  comment={item.comment ?? ""}
                  path={item.path}
                  selection={item.selection}
                  active={item.key === props.activeCommentID}
                  onClick={() => props.onCommentClick?.(item.key)}
                />
              </Tooltip>
            </Removable>
          )}
        </For>
        <For each={ids()}>
          {(id) => (
            <Show when={props.attachments.find((attachment) => attachment.id === id)}>
              {(attachment) => (
                <Removable name={attachment().filename} onRemove={() => props.onAttachmentRemove(id)}>
                  <Attachment part={attachment()} tile={props.tiles} onOpen={props.onAttachmentClick} />
                </Removable>
              )}
            </Show>
          )}
        </For>
        <For each={reading()}>{(path) => <AttachmentBeingRead name={getFilename(path)} tile={props.tiles} />}</For>
      </ul>
    </Show>
  )
}

/**
 * The placeholder for a file that has no part yet. It has no id to remove it by, hence no remove
 * button.
 */
function AttachmentBeingRead(props: { name: string; tile: boolean | undefined }) {
  const { t } = useLanguage()
  const Card = () => (
    <AttachmentCard title={props.name}>
      <Spinner />
      {t("prompt.attachment.reading")}
    </AttachmentCard>
  )
  // The note takes the place of the name here, so the name is found only in the tooltip.
  const Tile = () => (
    <>
      <span data-slot="tile">
        <Spinner />
      </span>
      <span data-slot="name">{t("prompt.attachment.reading")}</span>
    </>
  )
  // `Dynamic` swaps the content when `tile` changes, while the list item and its tooltip stay.
  return (
    <li aria-busy="true">
      <Tooltip value={props.name} placement="top">
        <Dynamic component={props.tile ? Tile : Card} />
      </Tooltip>
    </li>
  )
}

/** Files and line ranges that are sent with the prompt. */
export function PromptContextItems(props: {
  /**
   * Each item must have its own `key`, because `remove` and `openComment` get nothing else to
   * identify it.
   */
  items: readonly PromptContextItem[]
  remove: (key: string) => void
  /** Called for items with a comment. Without it, they aren't buttons. */
  openComment?: (key: string) => void
  active?: (item: PromptContextItem) => boolean
}) {
  const { t } = useLanguage()
  // An item is a button only if `openComment` is given and the item has a `commentID`. The remove
  // button stands beside it, because HTML doesn't allow a button inside another. Its label
  // includes the lines, as in "a.ts:3-7", which tells apart several ranges of one file.
  return (
    <Show when={props.items.length > 0}>
      <ul data-component="prompt-context-items">
        <For each={props.items}>
          {(item) => (
            <li data-active={flag(props.active?.(item))} data-opens={flag(props.openComment && item.commentID)}>
              <Tooltip value={shortenedPath(item.path)} placement="top" openDelay={TOOLTIP_DELAY_MS}>
                <Show when={props.openComment && item.commentID} fallback={<ContextItem item={item} />}>
                  <button type="button" onClick={() => props.openComment?.(item.key)}>
                    <ContextItem item={item} />
                  </button>
                </Show>
              </Tooltip>
              <IconButton
                icon="close-small"
                size="small"
                variant="ghost-muted"
                aria-label={t("prompt.context.removeFile", {
                  name: getFilename(item.path) + lineSuffix(item.selection)
                })}
                onClick={() => props.remove(item.key)}
              />
            </li>
          )}
        </For>
      </ul>
    </Show>
  )
}

/**
 * Rendered both inside the button and as its fallback, so an item has the same content either way.
 */
const ContextItem = (props: { item: PromptContextItem }) => (
  <>
    <span data-slot="lines">
      <FileLines path={props.item.path} selection={props.item.selection} />
    </span>
    <Show when={props.item.comment}>
      <span data-slot="comment">{props.item.comment}</span>
    </Show>
  </>
)

/**
 * An image with a URL becomes a thumbnail that opens it. Anything else, including an image without
 * a URL, becomes a card or a tile.
 */
function Attachment(props: { part: ImagePart; tile: boolean | undefined; onOpen: (attachment: ImagePart) => void }) {
  const { t } = useLanguage()
  // The tooltip shows `filename` in full, while the card and the tile show only its last part.
  const name = () => getFilename(props.part.filename)
  // An undefined URL doesn't count as lost. Such a file shows its usual type or name, as the plain
  // text files in the test do.
  const lostNote = () => (props.part.blob.url === "" ? t("prompt.attachment.lost") : undefined)
  // The note replaces the type label, so the name of a lost file stays visible on its card.
  const Card = () => (
    <AttachmentCard title={name()}>
      {lostNote() ?? typeLabel(props.part.filename, props.part.mime, t("ui.common.file"))}
    </AttachmentCard>
  )
  const Tile = () => (
    <span data-slot="tile">
      <Icon name="folder" />
    </span>
  )
  // `when` yields the URL itself, which the child reads through `url()`, so a changed URL reaches
  // the thumbnail without a new button. Under a tile the note for a lost file replaces the name,
  // which the tooltip still shows.
  return (
    <Tooltip value={props.part.filename} placement="top">
      <Show
        when={props.part.mime.startsWith("image/") && props.part.blob.url}
        fallback={<Dynamic component={props.tile ? Tile : Card} />}
      >
        {(url) => (
          <button type="button" data-slot="thumbnail" onClick={() => props.onOpen(props.part)}>
            <Thumbnail id={props.part.id} src={url()} alt={props.part.filename} draggable={false} />
          </button>
        )}
      </Show>
      <Show when={props.tile}>
        <span data-slot="name">{lostNote() ?? name()}</span>
      </Show>
    </Tooltip>
  )
}

/**
 * Wraps one entry of the row and adds its remove button. It hides nothing itself: the entry stays
 * until the owner changes the list. `name` is used only for the button's label.
 */
function Removable(props: ParentProps<{ name: string; onRemove: () => void }>) {
  const { t } = useLanguage()
  return (
    <li>
      {props.children}
      <IconButton
        data-slot="remove"
        icon="outline-xmark"
        size="small"
        aria-label={t("ui.promptInput.removeAttachment", { name: props.name })}
        onClick={() => props.onRemove()}
      />
    </li>
  )
}

/**
 * Keeps the last 40 characters of a longer directory: 60 characters become "…" and 40, while
 * exactly 40 stay as they are, because the pattern needs at least one more. The file name is never
 * cut. With the `u` flag, a character made of two code units counts as one and isn't split.
 */
const shortenedPath = (path: string) => getDirectory(path).replace(/^.+(.{40})$/u, "…$1") + getFilename(path)
