// The texts of the main process's menus and dialogs. The page sends them in the user's language.

import english from "#common/native/en.ts"

export type NativeTexts = typeof english
export type NativeTextKey = keyof NativeTexts
export type DesktopNativeLocale = (typeof DESKTOP_NATIVE_LOCALES)[number]

export interface DesktopNativeBundle {
  locale: DesktopNativeLocale
  /** Exactly one text for each `NativeTextKey`. */
  messages: Record<string, string>
}

// prettier-ignore
export const DESKTOP_NATIVE_LOCALES = [
  "en", "zh", "zht", "ko", "de", "es", "fr", "da", "ja", "pl", "ru", "uk", "bs", "ar", "no", "br", "th", "tr", "hi",
  "nl", "id", "vi", "it", "ur", "pa", "az", "fi", "sv", "am", "bg", "bn", "ca", "cs", "dv", "dz", "el", "et", "fa",
  "fo", "hr", "hu", "hy", "is", "ka", "km", "lo", "lt", "lv", "mk", "mn", "ms", "my", "ne", "ro", "si", "sk", "sl",
  "sq", "sr", "tg", "tk", "uz"
] as const

export const DESKTOP_NATIVE_ENGLISH: Readonly<Record<string, string>> = english
export const DESKTOP_NATIVE_BUNDLE_KEYS = Object.keys(english)

/** `lookup` returns a text whose placeholders are not filled in. */
export const createDesktopNativeBundle = (
  locale: DesktopNativeLocale,
  lookup: (key: string) => string | undefined
): DesktopNativeBundle => ({
  locale,
  messages: Object.fromEntries(Object.entries(english).map(([key, text]) => [key, lookup(key) ?? text]))
})
