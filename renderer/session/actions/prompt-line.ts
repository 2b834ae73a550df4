import type { Translator } from "#renderer/kit/language/texts.ts"

/** The first line of a prompt that says something, by which a dock lists it. */
export const promptLine = (text: string, comments: readonly { comment?: string | undefined }[], t: Translator["t"]) =>
  firstLine(text) || firstLine(comments[0]?.comment) || `[${t("common.attachment")}]`

const firstLine = (text = "") => text.trim().split("\n", 1)[0]?.trim()
