/*
 * Checks which locale the first native texts get from the system's preferred language, where a
 * script outweighs the region.
 */
import { expect, test } from "vitest"
import { nativeLocale, useSystemLanguage } from "#desktop/shell/native-text.ts"

test("the first texts are in the system's language, and in the script that is set there", () => {
  const localeOf = (language: string) => {
    useSystemLanguage([language, "en-US"])
    return nativeLocale()
  }
  // Japanese has to come first: an unsupported language leaves the module's state as it is, so
  // after a Chinese one it would not give "en".
  const languages = ["ja-JP", "zh-CN", "zh-TW", "zh-Hans-HK", "zh-Hant-HK"]
  expect(languages.map(localeOf)).toEqual(["en", "zh", "zht", "zh", "zht"])
})
