import { batch } from "solid-js"
import { checksum } from "#renderer/kit/checksum.ts"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { arePromptsEqual, DEFAULT_PROMPT, type ImagePart, isImage, promptLength } from "#renderer/prompt/state/parts.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"

type Content = Pick<OutgoingPrompt, "prompt" | "context">
type Taken = Pick<OutgoingPrompt, "prompt" | "context" | "mode">

export type TakenPrompt = ReturnType<typeof takePrompt>

/** Takes a prompt out of its editor at once, but for what is to be `left` there, and can put it back. */
export function takePrompt(from: PromptState, { prompt, context, mode }: Taken, left: readonly ImagePart[] = []) {
  const emptied = [...DEFAULT_PROMPT, ...left]
  let target = from
  batch(() => {
    target.set(emptied, 0)
    target.setMode("normal")
    for (const { key } of context) target.context.remove(key)
  })

  const { unconfirmed } = from.store[0]
  const isReplaced = () => !arePromptsEqual(target.current(), emptied)

  return {
    /** Of an earlier send of this very prompt, which the server may have taken. */
    earlierID: unconfirmed?.checksum === checksumOf({ prompt, context }) ? unconfirmed?.messageID : undefined,
    setUnconfirmed: (messageID: string | undefined) => setUnconfirmed(target, { prompt, context }, messageID),
    /** The draft has become a session, which has a prompt of its own. */
    retarget: (next: PromptState) => void (target = next),
    /** The user has typed since, which wins over putting the prompt back. */
    isReplaced,
    /** Answers the state that has the prompt again, if any. */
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

/** Notes that this content may have arrived under that id. Kept with the prompt, so that it holds after a reload. */
export function setUnconfirmed({ store: [, update] }: PromptState, content: Content, messageID: string | undefined) {
  update((draft) => (draft.unconfirmed = messageID ? { checksum: checksumOf(content), messageID } : undefined))
}

/** Without the attachments' addresses, which last only as long as the page, and where commented lines stand just now. */
const checksumOf = ({ prompt, context }: Content) =>
  checksum(
    JSON.stringify([
      prompt.map((part) => (isImage(part) ? part.id : part.content)),
      context.map(({ key, path, comment, commentID }) => [path, comment, commentID ?? key])
    ])
  )
