// The dialog in which the user chooses the models that the model selector offers.

import { type Accessor, batch, createMemo, createSignal, For } from "solid-js"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { groupModels, matchesModelSearch, useSelectableModels } from "#renderer/dialogs/model/selectable.ts"
import { DialogConnectProvider } from "#renderer/dialogs/provider/connect.tsx"
import { SearchField } from "#renderer/dialogs/search-field.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitleGroup } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { toModelKey } from "#renderer/state/model/key.ts"
import { type ListedModel, type Models, useModels } from "#renderer/state/model/models.ts"
import "./manage.css"

/**
 * Lets a caller supply a selection of its own. Only the three picked members are needed, so it
 * doesn't have to be a complete Models object.
 */
export interface ManageModelsProps {
  /** The models of the context unless given. */
  model?: Pick<Models, "list" | "visible" | "setVisibility"> | undefined
  /** Directory of the connect dialog. That of the route unless given. */
  directory?: Accessor<string | undefined> | undefined
}

/**
 * Filters and groups the models itself, then draws one section per provider. The search affects
 * only what is drawn: the provider switches work on the full list from useManagedModels.
 */
export function DialogModelVisibility(props: ManageModelsProps) {
  const { t } = useLanguage()
  const { modelPickerProvider } = usePlatform()
  const models = useManagedModels(props)
  const [search, setSearch] = createSignal("")
  // Filtering comes before grouping, so a provider without a match has no section. Each word has
  // to occur in the name, the id or the provider's name, but not all in the same one: "校内 翻译"
  // finds the model 翻译 of the provider 校内. An empty search matches every model.
  const sections = createMemo(() =>
    groupModels(
      models.list().filter((model) => matchesModelSearch(search(), model)),
      modelPickerProvider
    )
  )

  // A provider's switch can be off while all models shown below it are on, if the search hides one
  // that is off. The fallback trims the search, so that spaces alone don't count as a search
  // without result.
  return (
    <DialogFrame size="large" bodyLayout="edge-to-edge" containerClass="qv-manage-models">
      <DialogHeader closeLabel={t("common.close")}>
        <DialogTitleGroup title={t("dialog.model.manage")} description={t("dialog.model.manage.description")} />
        <Button size="compact" icon="plus" onClick={models.connect}>
          {t("command.provider.connect")}
        </Button>
      </DialogHeader>
      <DialogBody>
        <SearchField autofocus label={t("dialog.model.search.placeholder")} value={search()} onChange={setSearch} />
        <div data-slot="model-sections">
          <For
            each={sections()}
            fallback={
              <p role="status">
                {search().trim()
                  ? t("dialog.model.manage.noMatch", { search: search().trim() })
                  : t("dialog.model.manage.none")}
              </p>
            }
          >
            {({ category: id, items }) => (
              <section>
                <header>
                  <ProviderIcon id={id} />
                  <Switch checked={models.providerVisible(id)} onChange={(on) => models.setProviderVisibility(id, on)}>
                    {items[0]?.provider.name}
                  </Switch>
                </header>
                <For each={items}>
                  {(model) => (
                    <Switch checked={models.visible(model)} onChange={(on) => models.setVisibility(model, on)}>
                      {model.name}
                    </Switch>
                  )}
                </For>
              </section>
            )}
          </For>
        </div>
      </DialogBody>
    </DialogFrame>
  )
}

/**
 * Shared by both designs of the dialog, so that they agree on which models are listed and what a
 * provider's switch means. Has to be called while a component is set up, as it reads contexts.
 */
export function useManagedModels(props: ManageModelsProps) {
  const dialog = useDialog()
  const contextModels = useModels()
  // A function, so that a change of props.model is followed. The context is looked up beforehand
  // in either case.
  const models = () => props.model ?? contextModels
  // Models that the pickers don't offer are left out here, so a provider's switch neither counts
  // nor changes them.
  const list = useSelectableModels({ list: () => models().list() })
  const modelsOfProvider = (id: string) => list().filter((model) => model.provider.id === id)
  // Visibility is stored by model key, so the listed model is converted on the way in, here and in
  // setVisibility.
  const visible = (model: ListedModel) => models().visible(toModelKey(model))
  const setVisibility = (model: ListedModel, on: boolean) => models().setVisibility(toModelKey(model), on)
  return {
    list,
    visible,
    setVisibility,
    // One hidden model is enough to make this false, and the next click then shows them all. It
    // would be true for a provider without models, but the dialogs ask only about providers they
    // list. The change that follows is batched, so dependents update once and not after each
    // model.
    providerVisible: (id: string) => modelsOfProvider(id).every(visible),
    /** Also applies to models that a search hides. */
    setProviderVisibility: (id: string, on: boolean) =>
      batch(() => modelsOfProvider(id).forEach((model) => setVisibility(model, on))),
    // The directory is passed on as it was given; if it is undefined, the connect dialog uses that
    // of the route.
    connect: () => void dialog.show(() => <DialogConnectProvider directory={props.directory} />)
  }
}
