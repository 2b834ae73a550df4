/*
 * Renders the view in which the user searches for a distribution, picks one and installs it. It
 * keeps no state of its own: typing and picking call the controller's setters, and the
 * controller's model brings back the filtered list, the effective choice and the flags that lock
 * the controls. While the model is busy, the search field, the list and the cancel button are
 * disabled. The install button is disabled too, unless it shows the loader, in which case it
 * ignores clicks.
 */
import { For, Show } from "solid-js"
import { SearchField } from "#renderer/dialogs/search-field.tsx"
import { LoadingButton } from "#renderer/dialogs/wsl/button.tsx"
import type { AddWslServerController } from "#renderer/dialogs/wsl/wsl-controller.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { RadioButton, RadioButtonGroup } from "#renderer/kit/control/radio.tsx"
import { DialogBody, DialogFooter, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Lists the distributions that can be installed. */
export function DistroCatalog(props: { controller: AddWslServerController }) {
  const { t } = useLanguage()
  // Kept as a function, since Solid runs a component's body only once: a model read here would
  // stay at its first value.
  const model = () => props.controller.model()
  // The list shows the model's `catalogTarget`, not the raw choice. If the search hides the picked
  // distribution, the first result is selected instead; without results the target is null, which
  // disables the install button.
  return (
    <>
      <DialogHeader hideClose>
        <DialogTitle>{t("wsl.onboarding.installDistro")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <SearchField
          autofocus
          disabled={model().busy}
          label={t("wsl.onboarding.searchDistros")}
          value={props.controller.catalogSearch()}
          onChange={props.controller.setCatalogSearch}
        />
        <RadioButtonGroup
          hideLabel
          label={t("wsl.onboarding.installDistro")}
          value={model().catalogTarget ?? ""}
          disabled={model().busy}
          onChange={props.controller.setCatalogTarget}
        >
          <For each={model().filteredInstallableDistros}>
            {({ name, label }) => <RadioButton value={name} label={label} />}
          </For>
        </RadioButtonGroup>
        <Show when={model().filteredInstallableDistros.length === 0}>
          <p data-slot="wsl-empty" role="status">
            {t("wsl.onboarding.noMatch")}
          </p>
        </Show>
      </DialogBody>
      <DialogFooter>
        <Button size="small" variant="outline" disabled={model().busy} onClick={() => props.controller.closeCatalog()}>
          {t("common.cancel")}
        </Button>
        <LoadingButton
          variant="contrast"
          width="99px"
          loading={model().installingCatalogDistro}
          disabled={model().busy || !model().catalogTarget}
          label={t("wsl.onboarding.installDistro")}
          onClick={() => void props.controller.installCatalogDistro()}
        />
      </DialogFooter>
    </>
  )
}
