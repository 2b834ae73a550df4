/*
 * Checks that American English is added only if no English dictionary is chosen. On macOS the
 * function returns early, so the cases are skipped there.
 */
import { expect, test } from "vitest"
import { checkEnglishSpelling } from "#desktop/shell/window/spelling.ts"

test.runIf(process.platform !== "darwin").each([
  [[], ["en-US"]],
  [["de"], ["de", "en-US"]],
  [["en-GB"], ["en-GB"]]
])("with dictionaries for %j, the spelling is checked in %j", (before, after) => {
  let languages: string[] = before
  checkEnglishSpelling({
    getSpellCheckerLanguages: () => languages,
    setSpellCheckerLanguages: (chosen) => void (languages = chosen)
  })
  expect(languages).toEqual(after)
})
