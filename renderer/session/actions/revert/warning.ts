import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

const NAMES = Object.keys(REVERT_PHRASES) as (keyof typeof REVERT_PHRASES)[]

/** The server's English warning in the user's language. What it quotes from the system stays as it is. */
export function translateRevertWarning(warning: string, t: Translator["t"]) {
  const stop = t("session.revert.warning.stop")
  return NAMES.reduce(
    (text, name) => {
      const [phrase, translation] = [REVERT_PHRASES[name], t(`session.revert.warning.${name}`)]
      // File names hold points too: one ends a sentence if the next sentence, or nothing, follows.
      return text.replaceAll(`. ${phrase}`, stop + translation).replaceAll(phrase, translation)
    },
    warning.replace(/ and (\d+) more\./g, (_, count: string) => t("session.revert.warning.more", { count }))
  )
    .replace(/\.$/, stop)
    .trimEnd()
}
