import type { Translator } from "#renderer/kit/language/texts.ts"
import { type Prompt, promptPreview } from "#renderer/prompt/state/parts.ts"

/** The first line that says something, by which a dock lists a prompt. */
export const promptLine = (prompt: Prompt, t: Translator["t"]) =>
  promptPreview(prompt).split("\n", 1)[0]?.trim() || `[${t("common.attachment")}]`
