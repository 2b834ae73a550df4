// The texts of the main process. They are in the system's language until a page has sent them in the user's.

import { isRecord } from "#common/json.ts"
import {
  DESKTOP_NATIVE_BUNDLE_KEYS,
  DESKTOP_NATIVE_ENGLISH,
  DESKTOP_NATIVE_LOCALES,
  type DesktopNativeBundle,
  type DesktopNativeLocale,
  type NativeTextKey
} from "#common/native/bundle.ts"
import simplified from "#common/native/zh.ts"
import traditional from "#common/native/zht.ts"

/**
 * Counted in UTF-8 bytes of the JSON text, not in characters.
 */
const MAX_BUNDLE_BYTES = 256 * 1024

let messages = DESKTOP_NATIVE_ENGLISH
let locale: DesktopNativeLocale = "en"
/**
 * Only the first bundle settles this; resolving it again for later bundles has no effect.
 */
const firstBundle = Promise.withResolvers<void>()

export const nativeTextsArrived = firstBundle.promise

/**
 * An unknown key is shown as itself, and a placeholder without a value becomes empty. With `{
 * name: "A" }`, "Open {{ name }}" gives "Open A".
 */
export const nativeT = (key: NativeTextKey, values: Record<string, string | number> = {}) =>
  (messages[key] ?? key).replace(/{{\s*(\w+)\s*}}/g, (_, name: string) => String(values[name] ?? ""))

export const nativeLocale = () => locale

/** Takes the system's languages, the preferred one first, such as "zh-TW" or "zh-Hans-HK". */
export function useSystemLanguage([language = ""]: readonly string[]) {
  // Any other language, or an empty list, keeps the current texts. Below, "zh-Hant-HK" matches by
  // its script and "zh-TW" by its region, while "zh-Hans-HK" is simplified because its region
  // doesn't directly follow "zh-".
  if (!language.startsWith("zh")) return
  ;[locale, messages] = /Hant|^zh-(TW|HK|MO)/.test(language) ? ["zht", traditional] : ["zh", simplified]
}

/**
 * Throws before anything is assigned, so an invalid bundle leaves the previous locale and texts in
 * use.
 */
export function setNativeTranslations(value: unknown) {
  const bundle = parseDesktopNativeBundle(value)
  if (!bundle) throw new Error("Invalid native translation bundle")
  ;({ locale, messages } = bundle)
  firstBundle.resolve()
}

function parseDesktopNativeBundle(value: unknown): DesktopNativeBundle | undefined {
  if (!isRecord(value) || !fitsSizeLimit(value)) return undefined
  const locale = DESKTOP_NATIVE_LOCALES.find((code) => code === value["locale"])
  const texts = value["messages"]
  // The equal count, together with the loop that requires each known key, rules out surplus keys.
  if (!locale || !isRecord(texts) || Object.keys(texts).length !== DESKTOP_NATIVE_BUNDLE_KEYS.length) return undefined
  const messages: Record<string, string> = {}
  for (const key of DESKTOP_NATIVE_BUNDLE_KEYS) {
    const text = texts[key]
    if (typeof text !== "string") return undefined
    messages[key] = text
  }
  return { locale, messages }
}

/**
 * Cyclic values and BigInts make `JSON.stringify` throw, which counts as not fitting.
 */
function fitsSizeLimit(value: object) {
  try {
    return Buffer.byteLength(JSON.stringify(value)) <= MAX_BUNDLE_BYTES
  } catch {
    return false
  }
}
