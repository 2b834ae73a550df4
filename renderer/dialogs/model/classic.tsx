// The classic dialog for the models on offer: one searchable list, in which Enter switches a model on and off.

import { type ManageModelsProps, useManagedModels } from "#renderer/dialogs/model/manage.tsx"
import { compareModels, providerRank } from "#renderer/dialogs/model/selectable.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { List } from "#renderer/kit/list/list.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { modelKeyText, toModelKey } from "#renderer/state/model/key.ts"
import "./classic.css"

/**
 * Leaves searching, sorting and grouping to List, while useManagedModels supplies the models and
 * changes their visibility. The list passed on is unfiltered, so a provider's switch reaches
 * models that the search hides.
 */
export function DialogManageModels(props: ManageModelsProps) {
  const models = useManagedModels(props)
  const { modelPickerProvider: primary } = usePlatform()
  const { t } = useLanguage()

  // Is on only if all of the provider's models are visible. With one of two hidden it is off, and
  // switching it on shows both. The label isn't displayed, but names the switch for screen
  // readers, so the tooltip explains it to everyone else.
  function ProviderSwitch(provider: { id: string; name: string }) {
    return (
      <Tooltip value={t("dialog.model.manage.provider.toggle", { provider: provider.name })}>
        <Switch
          hideLabel
          checked={models.providerVisible(provider.id)}
          onChange={(on) => models.setProviderVisibility(provider.id, on)}
        >
          {provider.name}
        </Switch>
      </Tooltip>
    )
  }

  // Models are grouped by provider id, so two providers with the same name stay apart; the header
  // takes the name from the first model. The primary provider ranks 0 and comes first, and
  // providers without a rank of their own compare as equal. The switch of a model stands beside
  // its row, not inside it, so that a click on it doesn't pass through the row and select the
  // model as well.
  return (
    <Dialog
      title={t("dialog.model.manage")}
      description={t("dialog.model.manage.description")}
      action={
        <Button size="compact" variant="outline" icon="plus-small" onClick={models.connect}>
          {t("command.provider.connect")}
        </Button>
      }
    >
      <List
        class="qv-classic-models"
        search={{ placeholder: t("dialog.model.search.placeholder"), autofocus: true }}
        emptyMessage={t("dialog.model.empty")}
        items={models.list()}
        key={(model) => modelKeyText(toModelKey(model))}
        filterKeys={["provider.name", "name", "id"]}
        sortBy={compareModels}
        groupBy={({ provider }) => provider.id}
        sortGroupsBy={(a, b) => providerRank(a.category, primary) - providerRank(b.category, primary)}
        groupHeader={({ category, items }) => (
          <>
            <span>{items[0]?.provider.name}</span>
            <ProviderSwitch id={category} name={items[0]?.provider.name ?? category} />
          </>
        )}
        itemWrapper={(model, row) => (
          <div data-slot="model-row">
            {row}
            <Switch hideLabel checked={models.visible(model)} onChange={(on) => models.setVisibility(model, on)}>
              {model.name}
            </Switch>
          </div>
        )}
        onSelect={(model) => models.setVisibility(model, !models.visible(model))}
      >
        {({ name }) => name}
      </List>
    </Dialog>
  )
}
