import { SettingsForm, SettingsList, SettingsRow, SettingsSection } from "#renderer/kit/control/settings-form.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { Keybind } from "#renderer/kit/display/chip.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import type { LatexEditorPreference } from "#renderer/latex/preference.ts"
import { formatKeybindParts } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const FONT_SIZES = [12, 13, 14, 15, 16, 18, 20, 24]

export function LatexRibbonSettings(props: {
  preference: LatexEditorPreference
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  const { t } = useLanguage()
  return (
    <ControlledDialog open={props.open} onOpenChange={props.onOpenChange} title={t("quorvel.latex.editorSettings")}>
      <SettingsForm>
        <SettingsList>
          <SettingsRow label={t("quorvel.latex.wordWrap")} description={t("quorvel.latex.wordWrapDescription")}>
            <Switch hideLabel checked={props.preference.wordWrap()} onChange={props.preference.setWordWrap}>
              {t("quorvel.latex.wordWrap")}
            </Switch>
          </SettingsRow>
          <SettingsRow label={t("quorvel.latex.fontSize")}>
            <Select
              appearance="inline"
              aria-label={t("quorvel.latex.fontSize")}
              options={FONT_SIZES}
              current={props.preference.fontSize()}
              label={(size) => `${size} px`}
              onSelect={props.preference.setFontSize}
            />
          </SettingsRow>
        </SettingsList>
        <SettingsSection title={t("quorvel.latex.shortcuts")}>
          <SettingsList>
            <SettingsRow label={t("quorvel.latex.compileSave")}>
              <Keybind keys={formatKeybindParts("mod+s", t)} />
            </SettingsRow>
            <SettingsRow label={t("quorvel.latex.findReplace")}>
              <Keybind keys={formatKeybindParts("mod+f", t)} />
            </SettingsRow>
            <SettingsRow label={t("quorvel.latex.leaveEditor")}>
              <Keybind keys={["Esc", "Tab"]} />
            </SettingsRow>
          </SettingsList>
        </SettingsSection>
      </SettingsForm>
    </ControlledDialog>
  )
}
