import type { Session } from "electron"

/**
 * Electron checks the language of the system. There is no dictionary for Chinese, so on a Chinese system it would check
 * nothing.
 */
export function checkEnglishSpelling(
  session: Pick<Session, "getSpellCheckerLanguages" | "setSpellCheckerLanguages">
): void {
  // On macOS, the system checks the spelling, and finds out the language itself.
  if (process.platform === "darwin") return
  const languages = session.getSpellCheckerLanguages()
  if (languages.some((language) => language.startsWith("en"))) return
  session.setSpellCheckerLanguages([...languages, "en-US"])
}
