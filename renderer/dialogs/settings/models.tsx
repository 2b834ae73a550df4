/*
 * Lists models by provider, with a switch for each model and one for the whole provider. The
 * search text is local state that narrows the list before it is grouped. The visibility itself
 * lives in what `useManagedModels` returns, and every switch reads from it and writes to it.
 */
import { createMemo, createSignal, For } from "solid-js"
import { useManagedModels } from "#renderer/dialogs/model/manage.tsx"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { groupModels, matchesModelSearch } from "#renderer/dialogs/model/selectable.ts"
import { SearchField } from "#renderer/dialogs/search-field.tsx"
import { SettingsServerPicker } from "#renderer/dialogs/settings/server/picker.tsx"
import { EmptyList, SettingsPage, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Chooses the models that the model selector offers. */
export function SettingsModels() {
  const { t } = useLanguage()
  const models = useManagedModels({})
  const [search, setSearch] = createSignal("")
  // Filtering comes before grouping, so the groups are built from the matches alone.
  const foundModels = () => models.list().filter((model) => matchesModelSearch(search(), model))
  const groups = createMemo(() => groupModels(foundModels(), undefined))

  // The search is trimmed for the empty list, so a search of blanks that finds nothing shows the
  // text for no models rather than the one for no matches. The provider's name is taken from the
  // first model of its group. The provider's switch passes just the ID, regardless of which models
  // the search has left.
  return (
    <SettingsPage
      title={t("settings.tab.models")}
      actions={<SettingsServerPicker />}
      search={<SearchField label={t("dialog.model.search.placeholder")} value={search()} onChange={setSearch} />}
    >
      <For
        each={groups()}
        fallback={
          <EmptyList
            message={t(search().trim() ? "dialog.model.empty" : "dialog.model.manage.none")}
            search={search().trim()}
          />
        }
      >
        {({ category: id, items }) => (
          <section data-slot="provider-models">
            <header>
              <h3>
                <ProviderIcon id={id} />
                {items[0]?.provider.name}
              </h3>
              <Switch
                hideLabel
                checked={models.providerVisible(id)}
                onChange={(on) => models.setProviderVisibility(id, on)}
              >
                {items[0]?.provider.name}
              </Switch>
            </header>
            <SettingsList data-dense="">
              <For each={items}>
                {(model) => (
                  <SwitchRow
                    title={model.name}
                    checked={models.visible(model)}
                    onChange={(on) => models.setVisibility(model, on)}
                  />
                )}
              </For>
            </SettingsList>
          </section>
        )}
      </For>
    </SettingsPage>
  )
}
