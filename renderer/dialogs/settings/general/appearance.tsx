import { createMemo, Show } from "solid-js"
import { Section, SelectRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import * as fonts from "#renderer/kit/style/fonts.ts"
import { useTheme } from "#renderer/kit/theme/theme-context.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"

const SCHEMES = ["system", "light", "dark"] as const

/** Keyed by the name of the setting. */
const FONTS = {
  uiFont: {
    action: "settings-ui-font",
    set: "setUIFont",
    family: fonts.sansFontFamily,
    defaultFont: fonts.sansDefault
  },
  font: { action: "settings-code-font", set: "setFont", family: fonts.monoFontFamily, defaultFont: fonts.monoDefault },
  terminalFont: {
    action: "settings-terminal-font",
    set: "setTerminalFont",
    family: fonts.terminalFontFamily,
    defaultFont: fonts.terminalDefault
  }
} as const

export function AppearanceSection(props: { terminal: boolean }) {
  const theme = useTheme()
  const { managedSettings } = usePlatform()
  const { t } = useLanguage()
  // The first preview loads the themes. An equal list must not redraw the open menu under the pointer.
  const themeIDs = createMemo(theme.ids, [], { equals: (one, other) => one.join() === other.join() })

  function preview(id: string) {
    theme.previewTheme(id)
    return theme.cancelPreview
  }

  return (
    <Section title={t("settings.general.section.appearance")}>
      <SelectRow
        data-action="settings-color-scheme"
        title={t("settings.general.row.colorScheme.title")}
        description={t("settings.general.row.colorScheme.description")}
        options={SCHEMES}
        current={theme.colorScheme()}
        label={(scheme) => t(`theme.scheme.${scheme}`)}
        onSelect={theme.setColorScheme}
      />
      <Show when={!managedSettings}>
        <SelectRow
          data-action="settings-theme"
          title={t("settings.general.row.theme.title")}
          description={t("settings.general.row.theme.description")}
          options={themeIDs()}
          current={theme.themeId()}
          label={theme.name}
          onHighlight={preview}
          onSelect={theme.setTheme}
        />
      </Show>
      <FontSetting kind="uiFont" />
      <FontSetting kind="font" />
      <Show when={props.terminal}>
        <FontSetting kind="terminalFont" />
      </Show>
    </Section>
  )
}

function FontSetting(props: { kind: keyof typeof FONTS }) {
  const { appearance } = useSettings()
  const { t } = useLanguage()
  const font = () => FONTS[props.kind]
  const name = () => appearance[props.kind]()
  const title = () => t(`settings.general.row.${props.kind}.title`)
  return (
    <SettingsRow label={title()} description={t(`settings.general.row.${props.kind}.description`)}>
      <TextInput
        data-action={font().action}
        aria-label={title()}
        spellcheck={false}
        autocomplete="off"
        autocorrect="off"
        autocapitalize="off"
        placeholder={font().defaultFont}
        style={{ "font-family": font().family(name()) }}
        value={name()}
        onInput={(event) => appearance[font().set](event.currentTarget.value)}
      />
    </SettingsRow>
  )
}
