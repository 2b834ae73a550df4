/*
 * Shows the offered models in a searchable dialog, grouped by provider, with ways to connect a
 * provider or manage the models. A chosen model goes to the shared selection from
 * `useOfferedModels`, and then the dialog closes. The dialogs for connecting and managing are
 * opened by the caller through callbacks, so this module doesn't import them.
 */
import { Show } from "solid-js"
import { compareModels, providerRank } from "#renderer/dialogs/model/selectable.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { List } from "#renderer/kit/list/list.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ModelRow, ModelTooltip } from "#renderer/prompt/model/model-row.tsx"
import { modelKey, type ModelPickerProps, useOfferedModels } from "#renderer/prompt/model/offered.ts"
import "./model-dialog.css"

/**
 * The button for connecting a provider is left out if the platform names a provider for the
 * picker; managing models is possible either way.
 */
export function DialogSelectModel(props: ModelPickerProps & { onConnect: () => void; onManage: () => void }) {
  const dialog = useDialog()
  const platform = usePlatform()
  const { t } = useLanguage()
  return (
    <Dialog
      title={t("dialog.model.select.title")}
      action={
        <Show when={!platform.modelPickerProvider}>
          <Button size="compact" variant="outline" icon="plus-small" onClick={() => props.onConnect()}>
            {t("command.provider.connect")}
          </Button>
        </Show>
      }
    >
      <div data-component="model-dialog">
        <ModelList model={props.model} provider={props.provider} onSelect={dialog.close} />
        <div data-slot="model-dialog-footer">
          <Button size="compact" variant="ghost-muted" icon="outline-sliders" onClick={() => props.onManage()}>
            {t("dialog.model.manage")}
          </Button>
        </div>
      </div>
    </Dialog>
  )
}

/**
 * Groups are keyed by the provider's ID and take their title from their first model, so two
 * providers with the same name stay apart. A lower rank comes first: ranks 0 and 2 give -2, which
 * puts the first group on top.
 */
function ModelList(props: ModelPickerProps & { onSelect: () => void }) {
  const offered = useOfferedModels(props)
  const { modelPickerProvider: primary } = usePlatform()
  const { t } = useLanguage()
  return (
    <List
      search={{ placeholder: t("dialog.model.search.placeholder"), autofocus: true }}
      emptyMessage={t("dialog.model.empty")}
      items={offered.models()}
      key={modelKey}
      current={offered.selection().current()}
      filterKeys={["provider.name", "name", "id"]}
      sortBy={compareModels}
      groupBy={(model) => model.provider.id}
      groupHeader={(group) => group.items[0]?.provider.name}
      sortGroupsBy={(a, b) => providerRank(a.category, primary) - providerRank(b.category, primary)}
      itemWrapper={(model, row) => (
        <Tooltip
          placement="right-start"
          gutter={12}
          overlap
          flip={false}
          openDelay={0}
          value={<ModelTooltip model={model} />}
        >
          {row}
        </Tooltip>
      )}
      onSelect={(model) => {
        // The choice is made before closing, so whatever runs on close comes after it.
        offered.select(model)
        props.onSelect()
      }}
    >
      {(model) => <ModelRow model={model} />}
    </List>
  )
}
