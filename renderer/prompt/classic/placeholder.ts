import type { Translator } from "#renderer/kit/language/texts.ts"
import type { PromptMode } from "#renderer/prompt/state/parts.ts"

/** Short example prompts. One is chosen for each editor. */
export const examples = ["polish", "outline", "check"] as const

export function promptPlaceholder(
  { t }: Pick<Translator, "t">,
  written: {
    mode: PromptMode
    /** The number of comments that are sent with the prompt. */
    comments: number
    /** Undefined once the conversation has begun. */
    example: (typeof examples)[number] | undefined
  }
) {
  if (written.mode === "shell") return t("prompt.placeholder.shell", { example: "git status" })
  if (written.comments > 0) return t(`prompt.placeholder.summarizeComment${written.comments > 1 ? "s" : ""}`)
  if (!written.example) return t("prompt.placeholder.simple")
  return t("prompt.placeholder.normal", { example: t(`prompt.example.${written.example}`) })
}
