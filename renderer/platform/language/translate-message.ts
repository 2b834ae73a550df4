import { translateMessage as translate } from "#common/native/message-text.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

/** Translates a message that the program has written in Chinese. Returns all other texts unchanged. */
export const translateMessage = (t: Translator["t"], message: string) =>
  translate(message, t as Parameters<typeof translate>[1])
