/*
 * Draws the row for choosing the interface language. Its list, current value, labels and setter
 * are wired directly to the language context, so it holds no state itself.
 */
import { SelectRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function LanguageSetting() {
  const { t, locales, locale, label, setLocale } = useLanguage()
  return (
    <SelectRow
      data-action="settings-language"
      title={t("settings.general.row.language.title")}
      description={t("settings.general.row.language.description")}
      options={locales}
      current={locale()}
      label={label}
      onSelect={setLocale}
    />
  )
}
