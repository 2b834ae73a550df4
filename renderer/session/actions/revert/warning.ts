import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

const NAMES = Object.keys(REVERT_PHRASES) as (keyof typeof REVERT_PHRASES)[]

/** The server's English warning in the user's language. What it quotes from the system stays as it is. */
export const translateRevertWarning = (warning: string, t: Translator["t"]) =>
  NAMES.reduce(
    (text, name) => text.replaceAll(REVERT_PHRASES[name], t(`session.revert.warning.${name}`)),
    warning.replace(/ and (\d+) more\./g, (_, count: string) => t("session.revert.warning.more", { count }))
  )
