// Lets installations that started with the classic design switch back to it.

import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsList, SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useDesignSwitch } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

export function InterfaceSection() {
  const { general } = useSettings()
  const switchDesign = useDesignSwitch()
  const { t } = useLanguage()
  const title = () => t("settings.general.row.newInterface.title")
  return (
    <Show when={general.layoutTransitionAvailable()}>
      <SettingsList>
        <SettingsRow
          label={
            <>
              {title()}
              <Tag variant="accent">{t("settings.general.row.newInterface.badge")}</Tag>
            </>
          }
          description={t("settings.general.row.newInterface.description")}
        >
          <Switch hideLabel checked={general.newLayoutDesigns()} onChange={switchDesign}>
            {title()}
          </Switch>
        </SettingsRow>
        <Show when={general.newInterfaceNoticeVisible()}>
          <SettingsRow
            label={t("settings.general.row.newInterfaceNotice.title")}
            description={t("settings.general.row.newInterfaceNotice.description")}
          >
            <Button size="small" variant="ghost-muted" onClick={general.dismissNewInterfaceNotice}>
              {t("settings.general.row.newInterfaceNotice.dismiss")}
            </Button>
          </SettingsRow>
        </Show>
      </SettingsList>
    </Show>
  )
}
