// Passes the application's language to the kit.

import { I18nProvider } from "@kobalte/core/i18n"
import { createContext, type ParentProps, useContext } from "solid-js"
import { createTranslator, type Translator } from "#renderer/kit/language/texts.ts"
import english from "#renderer/kit/texts/en.ts"

export interface UiI18n extends Translator {
  /** The language tag. */
  intl: () => string
  /** Decides the direction of the layout, if it differs from that of the language. */
  layoutLocale?: () => string
}

const intl = () => "en"
const Context = createContext<UiI18n>({ intl, ...createTranslator(() => english, intl) })

export const useI18n = () => useContext(Context)

export const UiI18nProvider = (props: ParentProps<{ value: UiI18n }>) => (
  <I18nProvider locale={(props.value.layoutLocale ?? props.value.intl)()}>
    {/* oxlint-disable-next-line solid/reactivity -- the value is fixed, its members are reactive */}
    <Context.Provider value={props.value}>{props.children}</Context.Provider>
  </I18nProvider>
)
