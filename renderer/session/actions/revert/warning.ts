import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

const PHRASE_NAMES = Object.keys(REVERT_PHRASES) as (keyof typeof REVERT_PHRASES)[]

/** Translates the server's English warning. File names and system messages in it stay unchanged. */
export function translateRevertWarning(warning: string, t: Translator["t"]) {
  const fullStop = t("session.revert.warning.stop")
  return PHRASE_NAMES.reduce(
    (text, name) => {
      const phrase = REVERT_PHRASES[name]
      const translation = t(`session.revert.warning.${name}`)
      // Only a full stop before a known phrase or at the end is replaced, because file names contain dots too.
      return text.replaceAll(`. ${phrase}`, fullStop + translation).replaceAll(phrase, translation)
    },
    warning.replace(/ and (\d+) more\./g, (_, count: string) => t("session.revert.warning.more", { count }))
  )
    .replace(/\.$/, fullStop)
    .trimEnd()
}
