import type { Translator } from "#renderer/kit/language/texts.ts"

/** The text for a prompt in a dock: its first line, the first line of its first comment, or "[attachment]". */
export const promptLine = (text: string, comments: readonly { comment?: string | undefined }[], t: Translator["t"]) =>
  firstLine(text) || firstLine(comments[0]?.comment) || `[${t("common.attachment")}]`

const firstLine = (text = "") => text.trim().split("\n", 1)[0]?.trim()
