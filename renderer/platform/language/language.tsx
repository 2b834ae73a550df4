import { createEffect, createMemo, createRenderEffect, createSignal, type ParentProps, Show, untrack } from "solid-js"
import { createDesktopNativeBundle, type DesktopNativeBundle, type NativeTexts } from "#common/native/bundle.ts"
import { UiI18nProvider } from "#renderer/kit/language/i18n.tsx"
import { createTranslator, type Locale, type TextKey } from "#renderer/kit/language/texts.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import {
  detectLocale,
  INTL,
  LANGUAGE_TARGET,
  loadedDictionary,
  loadLocaleDict,
  LOCALE_LABELS,
  LOCALES,
  normalizeLocale,
  rememberLocale
} from "#renderer/platform/language/locale.ts"
import { showStorageFailures } from "#renderer/platform/storage/failure.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends NativeTexts {}
}

type Direction = "ltr" | "rtl"

interface LanguageProps {
  /** The result of `loadInitialLocale`. Without it, the children are rendered after the texts have loaded. */
  locale?: Locale
  /** Called with the texts of the native menus and dialogs whenever a language has been loaded. */
  onNativeTranslations?: (bundle: DesktopNativeBundle) => void
}

const Context = createSimpleContext({ name: "Language", init: createLanguage, gate: false })
export const useLanguage = Context.use

/** Provides the language to the pages and to the kit. */
export const LanguageProvider = (props: ParentProps<LanguageProps>) => (
  <Context.provider {...props}>
    <KitLanguage>{props.children}</KitLanguage>
  </Context.provider>
)

function KitLanguage(props: ParentProps) {
  const { intl, layoutLocale, t, plural, hasTexts } = useLanguage()
  showStorageFailures(t)
  return (
    <UiI18nProvider value={{ intl, layoutLocale, t, plural }}>
      <Show when={hasTexts()}>{props.children}</Show>
    </UiI18nProvider>
  )
}

function createLanguage(props: LanguageProps) {
  const initial = untrack(() => props.locale) ?? detectLocale()
  const [stored, update, ready] = persisted(LANGUAGE_TARGET, { locale: initial })
  const locale = createMemo(() => normalizeLocale(stored.locale))
  const intl = () => INTL[locale()]
  const [direction, setDirection] = createSignal<Direction>("ltr")
  // The previous language stays until the texts of the next one have loaded.
  const [dictionary, setDictionary] = createSignal(loadedDictionary(initial))

  createEffect(() => {
    const wanted = locale()
    loadLocaleDict(wanted).then(
      (loaded) =>
        untrack(() => {
          if (wanted !== locale()) return
          // Called first, because pages may open native menus and dialogs as soon as they use this language.
          props.onNativeTranslations?.(createDesktopNativeBundle(wanted, (key) => loaded[key]))
          setDictionary(loaded)
        }),
      (error) => {
        console.error(`Could not load the texts of "${wanted}"`, error)
        setDictionary((previous) => previous ?? {})
      }
    )
  })

  createRenderEffect(() => {
    document.documentElement.lang = intl()
    document.documentElement.dir = direction()
    rememberLocale(locale())
    document.cookie = `mq_locale=${locale()}; Path=/; Max-Age=31536000; SameSite=Lax`
  })

  return {
    ...createTranslator(() => dictionary() ?? {}, intl),
    ready,
    /** Finds a text of the current language. Of several keys, one of a command is preferred. */
    keyOf(text: string) {
      const keys = Object.entries(dictionary() ?? {}).flatMap(([key, known]) =>
        known === text ? (key as TextKey) : []
      )
      return keys.find((key) => key.startsWith("command.")) ?? keys[0]
    },
    hasTexts: () => dictionary() !== undefined,
    locale,
    intl,
    direction,
    /** The headless components derive the layout's direction from a language tag. */
    layoutLocale: () => (direction() === "rtl" ? "ar" : intl()),
    locales: LOCALES,
    label: (locale: Locale) => LOCALE_LABELS[locale],
    setLocale: (value: string) => update((draft) => (draft.locale = normalizeLocale(value))),
    setDirection: (value: Direction) => void setDirection(value)
  }
}
