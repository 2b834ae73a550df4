import { batch } from "solid-js"
import { arePromptsEqual, DEFAULT_PROMPT, type ImagePart, promptLength } from "../state/parts.ts"
import type { PromptState } from "../state/state.ts"
import type { OutgoingPrompt } from "./post.ts"

/** Takes a prompt out of its editor at once, but for what is to be `left` there, and can put it back. */
export function takePrompt(
  from: PromptState,
  { prompt, context }: Pick<OutgoingPrompt, "prompt" | "context">,
  left: readonly ImagePart[] = []
) {
  const emptied = [...DEFAULT_PROMPT, ...left]
  let target = from
  batch(() => {
    target.set(emptied, 0)
    for (const { key } of context) target.context.remove(key)
  })

  return {
    /** The draft has become a session, which has a prompt of its own. */
    retarget: (next: PromptState) => void (target = next),
    /** Answers the state that has the prompt again; nothing when the user has typed since, which wins. */
    restore() {
      if (!arePromptsEqual(target.current(), emptied)) return undefined
      batch(() => {
        target.set(prompt, promptLength(prompt))
        for (const item of context) target.context.add(item)
      })
      return target
    }
  }
}
