// The lists in the custom provider's form: the discovered models, and pairs of fields.

import { createEffect, For, on, Show } from "solid-js"
import type { CustomProviderController, RowList } from "#renderer/dialogs/provider/custom/custom-provider-controller.ts"
import { exactFieldProps } from "#renderer/dialogs/provider/form.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * Renders the custom provider form's two kinds of lists, which keep no state of their own and send
 * changes back through the controller passed in. DiscoveredModelList shows what discovery found,
 * with a switch per model and one for the whole list. PairRows edits key and value rows, and its
 * list prop picks both the form's array and the texts below, so one component serves models and
 * headers. Cells are addressed by list, position and cell name, so the position must be read when
 * an event fires.
 */
const cellTexts = {
  models: { key: "provider.custom.models.id", value: "provider.custom.models.name" },
  headers: { key: "provider.custom.headers.key", value: "provider.custom.headers.value" }
} as const

/**
 * A model counts as selected as long as its id isn't in the excluded list. The switches therefore
 * derive from that list, and a newly found model starts out switched on.
 */
export function DiscoveredModelList(props: { custom: CustomProviderController }) {
  const { t } = useLanguage()
  const store = () => props.custom.discovery.store
  // Before a discovery, models is undefined and this gives an empty array, so the fallback text
  // shows instead of a switch that would read 0 of 0 as all selected.
  const ids = () => store().models?.map(({ id }) => id) ?? []
  const selectedCount = () => props.custom.discovery.selected()?.length ?? 0
  let list!: HTMLDivElement
  // Tracks only the ids, so the list comes into view when it is mounted and when the models
  // change. Toggling a switch changes the excluded list, which isn't read here, and so doesn't
  // scroll the dialog.
  createEffect(on(ids, () => list.scrollIntoView({ block: "nearest" })))

  return (
    <div ref={list} data-slot="discovered-models">
      <Show when={ids().length > 0} fallback={<p>{t("dialog.model.empty")}</p>}>
        <div data-slot="discovered-summary">
          <span role="status">
            {t("provider.custom.discovery.selected", { selected: selectedCount(), total: ids().length })}
          </span>
          <Switch
            hideLabel
            checked={selectedCount() === ids().length}
            onChange={(on) => props.custom.toggleModels(ids(), on)}
          >
            {t("provider.custom.discovery.all")}
          </Switch>
        </div>
        <ul>
          <For each={store().models}>
            {(model) => (
              <li>
                <span>{model.name}</span>
                <span data-slot="model-id">{model.id === model.name ? "" : model.id}</span>
                <Switch
                  hideLabel
                  checked={!store().excluded.includes(model.id)}
                  onChange={(on) => props.custom.toggleModels([model.id], on)}
                >
                  {model.id === model.name ? model.name : `${model.name} (${model.id})`}
                </Switch>
              </li>
            )}
          </For>
        </ul>
      </Show>
    </div>
  )
}

/**
 * The last remaining row can't be removed, as its button is disabled at a length of 1. A row left
 * blank does no harm, because validation skips it.
 */
export function PairRows(props: { custom: CustomProviderController; list: RowList }) {
  const { t } = useLanguage()
  const rows = () => props.custom.form[props.list]
  let container!: HTMLDivElement
  // The query runs right after addRow, so it depends on the new row being in the document by then.
  // It takes the first input of the last row, which is the key cell, so typing can go on without a
  // click.
  function add() {
    props.custom.addRow(props.list)
    container.querySelector<HTMLElement>("[data-row]:last-of-type input")?.focus()
  }
  return (
    <div ref={container} data-slot="pair-rows">
      <For each={rows()}>
        {(row, position) => (
          <div data-row={row.row}>
            <For each={["key", "value"] as const}>
              {(cell) => (
                <TextField
                  {...exactFieldProps(row.err[cell])}
                  hideLabel
                  label={t(`${cellTexts[props.list][cell]}.label`)}
                  placeholder={t(`${cellTexts[props.list][cell]}.placeholder`)}
                  value={row[cell]}
                  onChange={(text) => props.custom.setCell(props.list, position(), cell, text)}
                />
              )}
            </For>
            <IconButton
              icon="trash"
              size="large"
              variant="ghost-muted"
              aria-label={t(`provider.custom.${props.list}.remove`)}
              disabled={rows().length === 1}
              onClick={() => props.custom.removeRow(props.list, position())}
            />
          </div>
        )}
      </For>
      <Button size="compact" variant="ghost-muted" icon="plus" onClick={add}>
        {t(`provider.custom.${props.list}.add`)}
      </Button>
    </div>
  )
}
