import type { Translator } from "#renderer/kit/language/texts.ts"
import type { PromptMode } from "#renderer/prompt/state/parts.ts"

/** Short enough to read in passing. One is chosen for each editor. */
export const examples = ["polish", "outline", "check"] as const

export function promptPlaceholder(
  { t }: Pick<Translator, "t">,
  written: {
    mode: PromptMode
    /** How many comments go with the prompt. */
    comments: number
    /** Nothing once the conversation has begun, when the user knows what it is about. */
    example: (typeof examples)[number] | undefined
  }
) {
  if (written.mode === "shell") return t("prompt.placeholder.shell", { example: "git status" })
  if (written.comments > 0) return t(`prompt.placeholder.summarizeComment${written.comments > 1 ? "s" : ""}`)
  if (!written.example) return t("prompt.placeholder.simple")
  return t("prompt.placeholder.normal", { example: t(`prompt.example.${written.example}`) })
}
