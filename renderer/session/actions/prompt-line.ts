import type { Translator } from "#renderer/kit/language/texts.ts"
import { type Prompt, promptPreview } from "#renderer/prompt/state/parts.ts"

/** The first line that says something, by which a dock lists a prompt. */
export const promptLine = (prompt: Prompt, comments: readonly { comment?: string | undefined }[], t: Translator["t"]) =>
  firstLine(promptPreview(prompt)) || firstLine(comments[0]?.comment) || `[${t("common.attachment")}]`

const firstLine = (text = "") => text.trim().split("\n", 1)[0]?.trim()
