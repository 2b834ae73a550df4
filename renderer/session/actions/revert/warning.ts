import { REVERT_PHRASES } from "#common/phrases/revert-warning.ts"
import type { RevertProblem, SessionRevert } from "#common/records/session.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { serverErrorBody } from "#renderer/sync/server/error.ts"

type Translate = Translator["t"]
type Phrase = keyof typeof REVERT_PHRASES

const PHRASE_NAMES = Object.keys(REVERT_PHRASES) as Phrase[]
const isPhrase = (name: string | undefined): name is Phrase => name !== undefined && Object.hasOwn(REVERT_PHRASES, name)

/**
 * Says which files were not restored, with a line for each reason. The result is undefined or empty if all of them were.
 * With `isRefused`, the server has left all files as they were, so the user can simply try again.
 */
export function describeRevert(
  { problems, warning }: Pick<SessionRevert, "problems" | "warning">,
  t: Translate,
  isRefused = false
) {
  const isKnown = problems?.every(({ kind }) => isPhrase(kind)) === true
  return isKnown
    ? problems.map((one) => toSentence(one, t, isRefused).trimEnd()).join("\n")
    : warning && translateWarning(warning, t)
}

/** Returns what the server says about the files of a revert that has failed. */
export const revertProblemsOf = (error: unknown) =>
  (serverErrorBody(error)?.data as Pick<SessionRevert, "problems"> | undefined)?.problems

function toSentence({ kind, files, more }: RevertProblem, t: Translate, isRefused: boolean) {
  const textOf = (name: string | undefined) => {
    if (isRefused && name === "inUse") return t("session.revert.inUse")
    return isPhrase(name) ? t(`session.revert.warning.${name}`) : ""
  }
  const names = files.map(({ name, reason, detail = textOf(reason) }) =>
    detail ? t("session.revert.warning.detail", { name, detail }) : name
  )
  const rest = more > 0 ? t("session.revert.warning.more", { count: more }) : ""
  return textOf(kind) + names.join(t("session.revert.warning.separator")) + rest + t("session.revert.warning.stop")
}

/** Only for what earlier versions have stored: a text in English. File names and system messages in it stay unchanged. */
function translateWarning(warning: string, t: Translate) {
  const fullStop = t("session.revert.warning.stop")
  return PHRASE_NAMES.reduce(
    (text, name) => {
      const phrase = REVERT_PHRASES[name]
      const translation = t(`session.revert.warning.${name}`) + (phrase.endsWith(".") ? fullStop : "")
      // Only a full stop before a known phrase or at the end is replaced, because file names contain dots too.
      return text.replaceAll(`. ${phrase}`, fullStop + translation).replaceAll(phrase, translation)
    },
    warning.replace(/ and (\d+) more(?=\.)/g, (_, count: string) => t("session.revert.warning.more", { count }))
  )
    .replace(/\.$/, fullStop)
    .trimEnd()
}
