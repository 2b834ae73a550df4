import { createMemo, createSignal, For, Match, Show, Switch } from "solid-js"
import { SearchField } from "#renderer/dialogs/search-field.tsx"
import { EmptyList, SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { GROUPS } from "#renderer/dialogs/settings/shortcuts/catalog.ts"
import { createKeybindSettingsController } from "#renderer/dialogs/settings/shortcuts/shortcut-settings-controller.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsList, SettingsRow, SettingsSection } from "#renderer/kit/control/settings-form.tsx"
import { Keybind } from "#renderer/kit/display/chip.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function SettingsKeybinds() {
  const { t } = useLanguage()
  const { catalog, capture, settings } = createKeybindSettingsController()
  const [search, setSearch] = createSignal("")
  const groups = createMemo(() => catalog.filtered(search()))

  function row(id: string) {
    const isActive = () => capture.active() === id
    return (
      <SettingsRow label={catalog.title(id)} description={isActive() && t("settings.shortcuts.hint")}>
        <Button
          size="compact"
          variant="ghost-muted"
          data-keybind-id={id}
          data-takes-escape={flag(isActive())}
          aria-pressed={isActive()}
          onClick={() => capture.toggle(id)}
          // Otherwise the first letter typed into the search field would become a shortcut.
          onBlur={capture.stop}
        >
          <span class="sr-only">{catalog.title(id)}</span>
          <Switch fallback={t("settings.shortcuts.unassigned")}>
            <Match when={isActive()}>{t("settings.shortcuts.pressKeys")}</Match>
            <Match when={catalog.keys(id).length > 0}>
              <Keybind keys={catalog.keys(id)} />
            </Match>
          </Switch>
        </Button>
      </SettingsRow>
    )
  }

  return (
    <SettingsPage
      title={t("settings.tab.shortcuts")}
      actions={
        <Button size="small" variant="ghost" disabled={!settings.hasOverrides()} onClick={settings.reset}>
          {t("settings.shortcuts.reset.button")}
        </Button>
      }
      search={<SearchField label={t("settings.shortcuts.search.placeholder")} value={search()} onChange={setSearch} />}
    >
      <For each={GROUPS}>
        {(group) => (
          <Show when={groups().has(group)}>
            <SettingsSection title={t(`settings.shortcuts.group.${group}`)}>
              <SettingsList data-dense="">
                <For each={groups().get(group)}>{row}</For>
              </SettingsList>
            </SettingsSection>
          </Show>
        )}
      </For>
      <Show when={groups().size === 0}>
        <EmptyList message={t("settings.shortcuts.search.empty")} search={search().trim()} />
      </Show>
    </SettingsPage>
  )
}
