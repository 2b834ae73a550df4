// A message of the user: the text, comments on files, and attachments.

import { createMemo, createSignal, For, Index, Show } from "solid-js"
import type { FilePart, Part, UserMessage } from "#common/records/message.ts"
import { divideLongText } from "#renderer/content/markdown/screen/long-text.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { AttachmentCard, CommentCard } from "#renderer/prompt/attachment/card.tsx"
import { typeLabel } from "#renderer/prompt/attachment/type-label.ts"
import type { SentComment } from "#renderer/prompt/send/comment-note.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { agentName } from "#renderer/state/model/agent-name.ts"
import { modelName } from "#renderer/state/model/model-name.ts"
import {
  highlightMentions,
  isPicture,
  messageAttachments,
  messageText,
  picturesAndRefusedFiles
} from "#renderer/timeline/message/message-content.ts"
import { PictureButton } from "#renderer/timeline/message/picture-button.tsx"
import { UnseenFiles } from "#renderer/timeline/message/unseen-files.tsx"
import { CopyButton, MessageActionButton } from "#renderer/timeline/part/action.tsx"
import "./user.css"

export interface MessageActions {
  /** Shows its own error messages. */
  revert?: ((input: { sessionID: string; messageID: string }) => unknown) | undefined
  openAttachment?: ((file: FilePart) => unknown) | undefined
}

const commentsInBubble = 5

export function UserMessageDisplay(props: {
  message: UserMessage
  parts: readonly Part[]
  comments: readonly SentComment[]
  actions?: MessageActions | undefined
}) {
  const textPart = createMemo(() => messageText(props.parts))
  const text = () => textPart()?.text ?? ""
  const attachments = createMemo(() => messageAttachments(props.parts))
  const filesToSee = createMemo(() => picturesAndRefusedFiles(props.parts))
  const comments = createMemo(() => props.comments)
  const { general } = useSettings()
  return (
    <div
      data-component="user-message"
      data-timeline-part-id={textPart()?.id}
      data-attachments-first={flag(!general.newLayoutDesigns())}
    >
      <Show when={text()} fallback={<UserMessageComments comments={comments()} />}>
        <div data-slot="user-message-bubble" data-comments={flag(comments().length)}>
          <Index each={highlightMentions(text(), props.parts)}>
            {(segment) => <span data-highlight={segment().highlight}>{divideLongText(segment().text)}</span>}
          </Index>
          <UserMessageComments comments={comments()} bounded />
        </div>
      </Show>
      <Show when={attachments().length > 0}>
        <div data-slot="user-message-attachments">
          <For each={attachments()}>{(file) => <Attachment file={file} onOpen={props.actions?.openAttachment} />}</For>
        </div>
      </Show>
      <UnseenFiles files={filesToSee()} />
      <Show when={text() || comments().length > 0 || attachments().length > 0}>
        <ActionRow message={props.message} text={text()} revert={props.actions?.revert} />
      </Show>
    </div>
  )
}

/** Ignores further clicks on a revert button while the first one is running. */
export function createRevert(actions: Pick<MessageActions, "revert">, message: () => UserMessage) {
  const [isBusy, setBusy] = createSignal(false)
  async function run() {
    if (isBusy()) return
    const { sessionID, id: messageID } = message()
    setBusy(true)
    try {
      await actions.revert?.({ sessionID, messageID })
    } catch (error) {
      console.warn("Could not revert to a message", error)
    } finally {
      setBusy(false)
    }
  }
  return { isBusy, run }
}

function ActionRow(props: { message: UserMessage; text: string; revert: MessageActions["revert"] }) {
  const data = useData()
  const { t, intl } = useLanguage()
  const revert = createRevert(props, () => props.message)

  function metaText() {
    const { agent, model, time } = props.message
    const name = data.store.provider.all.get(model.providerID)?.models[model.modelID]?.name
    const sentTime = timeFormatOf(intl()).format(time.created)
    return [agentName(agent, t), modelName(name ?? model.modelID), sentTime].filter(Boolean).join("\u00a0·\u00a0")
  }

  return (
    <div data-slot="user-message-actions">
      <span data-slot="user-message-meta">{metaText()}</span>
      <Show when={props.revert}>
        <MessageActionButton
          icon="reset"
          label={t("ui.message.revertMessage")}
          disabled={revert.isBusy()}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => void revert.run()}
        />
      </Show>
      <Show when={props.text}>
        <CopyButton text={props.text} label={t("ui.message.copyMessage")} />
      </Show>
    </div>
  )
}

const timeFormats = new Map<string, Intl.DateTimeFormat>()

/** Caches the formatter, because creating one for every message is slow. */
function timeFormatOf(locale: string) {
  if (!timeFormats.has(locale)) timeFormats.set(locale, new Intl.DateTimeFormat(locale, { timeStyle: "short" }))
  return timeFormats.get(locale)!
}

function UserMessageComments(props: { comments: readonly SentComment[]; bounded?: boolean }) {
  const { t } = useLanguage()
  const [expanded, setExpanded] = createSignal(false)
  const isTruncated = () => props.bounded && !expanded() && props.comments.length > commentsInBubble
  return (
    <Show when={props.comments.length > 0}>
      <div data-slot="user-message-comments" data-bounded={flag(props.bounded)}>
        <Index each={isTruncated() ? props.comments.slice(0, commentsInBubble) : props.comments}>
          {(sent) => (
            <CommentCard comment={sent().comment} path={sent().path} selection={sent().selection} tooltip wide />
          )}
        </Index>
        <Show when={isTruncated()}>
          <Button size="compact" variant="ghost-muted" aria-expanded={false} onClick={() => setExpanded(true)}>
            {t("ui.common.showMore")}
          </Button>
        </Show>
      </div>
    </Show>
  )
}

function Attachment(props: { file: FilePart; onOpen: MessageActions["openAttachment"] }) {
  const { t } = useLanguage()
  const name = () => props.file.filename || t("ui.message.attachment.alt")
  return (
    <Show
      when={isPicture(props.file)}
      fallback={
        <AttachmentCard
          title={getFilename(name())}
          hover={name()}
          clickable={Boolean(props.onOpen)}
          onClick={() => props.onOpen?.(props.file)}
        >
          {typeLabel(name(), props.file.mime, t("ui.common.file"))}
        </AttachmentCard>
      }
    >
      <PictureButton file={props.file} data-slot="user-message-picture" data-type="image" />
    </Show>
  )
}
