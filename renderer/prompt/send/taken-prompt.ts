import { batch } from "solid-js"
import { checksum } from "#renderer/kit/checksum.ts"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { arePromptsEqual, DEFAULT_PROMPT, type ImagePart, isImage, promptLength } from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"

type Content = Pick<OutgoingPrompt, "prompt" | "context">
type TakenContent = Pick<OutgoingPrompt, "prompt" | "context" | "mode">

export type TakenPrompt = ReturnType<typeof takePrompt>

/** Removes a prompt from its editor immediately, except for the `keptAttachments`, and can restore it. */
export function takePrompt(
  from: PromptState,
  { prompt, context, mode }: TakenContent,
  keptAttachments: readonly ImagePart[] = []
) {
  const emptyPrompt = [...DEFAULT_PROMPT, ...keptAttachments]
  let target = from
  batch(() => {
    target.set(emptyPrompt, 0)
    target.setMode("normal")
    for (const { key } of context) target.context.remove(key)
  })

  const { unconfirmed } = from.record
  const isReplaced = () => !arePromptsEqual(target.current(), emptyPrompt)

  return {
    /** The id of an earlier attempt to send the same prompt, which may have reached the server. */
    earlierID: unconfirmed?.checksum === checksumOf({ prompt, context }) ? unconfirmed?.messageID : undefined,
    setUnconfirmed: (messageID: string | undefined) => setUnconfirmed(target, { prompt, context }, messageID),
    /** Call this when the draft has become a session with a prompt of its own. */
    retarget: (next: PromptState) => void (target = next),
    /** True if the user has typed since. Then the prompt isn't restored. */
    isReplaced,
    /** Returns the state to which the prompt was restored, if any. */
    restore() {
      if (isReplaced()) return undefined
      batch(() => {
        target.set(prompt, promptLength(prompt))
        target.setMode(mode)
        for (const item of context) target.context.add(item)
      })
      return target
    }
  }
}

/** Remembers that this content may have arrived with that id. Stored with the prompt, so that it survives a reload. */
export function setUnconfirmed({ update }: PromptState, content: Content, messageID: string | undefined) {
  update((draft) => (draft.unconfirmed = messageID ? { checksum: checksumOf(content), messageID } : undefined))
}

/** Leaves out the URLs of attachments, which are valid only on this page, and the current lines of comments. */
const checksumOf = ({ prompt, context }: Content) =>
  checksum(
    JSON.stringify([
      prompt.map((part) => (isImage(part) ? part.id : part.content)),
      context.map(({ key, path, comment, commentID }) => [path, comment, commentID ?? key])
    ])
  )
