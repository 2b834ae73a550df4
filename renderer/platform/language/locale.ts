// The available languages, and which of them is used at the start.

import { isRecord, parseJson } from "#common/json.ts"
import { DESKTOP_NATIVE_ENGLISH, DESKTOP_NATIVE_LOCALES, type DesktopNativeLocale } from "#common/native/bundle.ts"
import chinese from "#common/native/zh.ts"
import { type Dictionary, loadDictionary, type Locale } from "#renderer/kit/language/texts.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import { readStored } from "#renderer/platform/storage/read.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

/** In the order of the language menu. */
export const LOCALES = ["zh", "zht", "en"] as const satisfies Locale[]
export const INTL = { zh: "zh-Hans", zht: "zh-Hant", en: "en" } as const
export const LOCALE_LABELS = { zh: "简体中文", zht: "繁體中文", en: "English" } as const

export const LANGUAGE_TARGET = Persist.shared(Persist.global("language", ["language.v1"]))

/** The language of the last page. An account without a choice starts in it, and so does the welcome after signing out. */
const LAST_LOCALE_KEY = "quorvel.language"
export const rememberLocale = (locale: Locale) => writeLocal(LAST_LOCALE_KEY, locale)

export const normalizeLocale = (value: unknown): Locale =>
  LOCALES.find((locale) => locale === value) ?? (/^zh/i.test(String(value)) ? "zh" : "en")

export const detectLocale = () =>
  normalizeLocale(
    detectDesktopNativeLocale(navigator.languages.length > 0 ? navigator.languages : [navigator.language])
  )

/** Returns the first of the system's languages that has a native locale with the same language and script. */
export function detectDesktopNativeLocale(tags: readonly string[]): DesktopNativeLocale {
  for (const tag of tags) {
    const wanted = languageAndScript(tag)
    if (/^(no|nb|nn)-/.test(wanted ?? "")) return "no"
    const match = DESKTOP_NATIVE_LOCALES.find((code) => languageAndScript(NATIVE_TAGS[code] ?? code) === wanted)
    if (match) return match
  }
  return "en"
}

/** Locale codes that differ from their language tag. */
const NATIVE_TAGS: Partial<Record<DesktopNativeLocale, string>> = { ...INTL, no: "nb", br: "pt", pa: "pa-Arab" }

function languageAndScript(tag: string) {
  try {
    const { language, script } = new Intl.Locale(tag).maximize()
    return `${language}-${script}`
  } catch {
    return undefined
  }
}

/** Chooses the language and loads its texts, so that the first frame already uses it. */
export async function loadInitialLocale(platform: Platform) {
  const text = await readStored(LANGUAGE_TARGET, platform).catch(logFailure("read the chosen language"))
  const stored = parseJson(text ?? "null")
  const fallback =
    platform.platform === "desktop" && text === null
      ? normalizeLocale(readLocal(LAST_LOCALE_KEY) ?? "zh")
      : detectLocale()
  const locale = isRecord(stored) && typeof stored["locale"] === "string" ? normalizeLocale(stored["locale"]) : fallback
  await loadLocaleDict(locale)
  return locale
}

const dictionaries = new Map<Locale, Dictionary>()

export const loadedDictionary = (locale: Locale) => dictionaries.get(locale)

const NATIVE_TEXTS = {
  zh: async () => ({ default: chinese }),
  zht: () => import("#common/native/zht.ts"),
  en: async () => ({ default: DESKTOP_NATIVE_ENGLISH })
}

export async function loadLocaleDict(locale: Locale) {
  const known = dictionaries.get(locale)
  if (known) return known
  const [native, pageTexts] = await Promise.all([NATIVE_TEXTS[locale](), loadDictionary(locale)])
  const dictionary: Dictionary = { ...native.default, ...pageTexts }
  dictionaries.set(locale, dictionary)
  return dictionary
}
