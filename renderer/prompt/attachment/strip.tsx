// What travels with a prompt besides its text, shown above that text.

import { For, type ParentProps, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import type { PromptContextItem } from "../state/items.ts"
import type { ImagePart } from "../state/parts.ts"
import { AttachmentCardV2, CommentCardV2, FileLines } from "./card.tsx"
import { typeLabel } from "./type-label.ts"
import "./strip.css"

const TOOLTIP_DELAY_MS = 800

export function PromptInputV2Attachments(props: {
  attachments: readonly ImagePart[]
  comments: readonly PromptContextItem[]
  activeCommentID: string | undefined
  removeLabel: string
  onAttachmentClick: (attachment: ImagePart) => void
  onAttachmentRemove: (id: string) => void
  onCommentClick: (key: string) => void
  onCommentRemove: (key: string) => void
}) {
  // Every keystroke copies the prompt's parts, so the rows follow ids: a picture must not load again.
  const ids = () => props.attachments.map(({ id }) => id)
  return (
    <Show when={props.attachments.length + props.comments.length > 0}>
      <ul data-component="prompt-attachments">
        <For each={props.comments}>
          {(item) => (
            <Removable label={props.removeLabel} onRemove={() => props.onCommentRemove(item.key)}>
              <Tooltip
                value={item.comment}
                placement="top"
                openDelay={TOOLTIP_DELAY_MS}
                contentStyle={{ "max-width": "300px" }}
              >
                <CommentCardV2
                  comment={item.comment ?? ""}
                  path={item.path}
                  selection={item.selection}
                  active={item.key === props.activeCommentID}
                  onClick={() => props.onCommentClick(item.key)}
                />
              </Tooltip>
            </Removable>
          )}
        </For>
        <For each={ids()}>
          {(id) => (
            <Show when={props.attachments.find((attachment) => attachment.id === id)}>
              {(attachment) => (
                <Removable label={props.removeLabel} onRemove={() => props.onAttachmentRemove(id)}>
                  <Attachment part={attachment()} onOpen={props.onAttachmentClick} />
                </Removable>
              )}
            </Show>
          )}
        </For>
      </ul>
    </Show>
  )
}

/** Files and line ranges that are sent along without a comment. */
export function PromptContextItems(props: { items: readonly PromptContextItem[]; remove: (key: string) => void }) {
  const { t } = useI18n()
  return (
    <Show when={props.items.length > 0}>
      <ul data-component="prompt-context-items">
        <For each={props.items}>
          {(item) => (
            <li>
              <Tooltip value={shortenedPath(item.path)} placement="top" openDelay={TOOLTIP_DELAY_MS}>
                <FileLines path={item.path} selection={item.selection} />
              </Tooltip>
              <IconButton
                icon="close-small"
                size="small"
                variant="ghost-muted"
                aria-label={t("prompt.context.removeFile")}
                onClick={() => props.remove(item.key)}
              />
            </li>
          )}
        </For>
      </ul>
    </Show>
  )
}

function Attachment(props: { part: ImagePart; onOpen: (attachment: ImagePart) => void }) {
  const { t } = useI18n()
  const subtitle = () =>
    props.part.blob.url
      ? typeLabel(props.part.filename, props.part.mime, t("ui.common.file"))
      : t("prompt.attachment.lost")
  return (
    <Tooltip value={props.part.filename} placement="top">
      <Show
        when={props.part.mime.startsWith("image/") && props.part.blob.url}
        fallback={<AttachmentCardV2 title={getFilename(props.part.filename)}>{subtitle()}</AttachmentCardV2>}
      >
        {(url) => (
          <button type="button" data-slot="thumbnail" onClick={() => props.onOpen(props.part)}>
            <img src={url()} alt={props.part.filename} draggable={false} />
          </button>
        )}
      </Show>
    </Tooltip>
  )
}

const Removable = (props: ParentProps<{ label: string; onRemove: () => void }>) => (
  <li>
    {props.children}
    <IconButton
      data-slot="remove"
      icon="outline-xmark"
      size="small"
      aria-label={props.label}
      onClick={() => props.onRemove()}
    />
  </li>
)

const shortenedPath = (path: string) => getDirectory(path).replace(/^.+(.{40})$/u, "…$1") + getFilename(path)
