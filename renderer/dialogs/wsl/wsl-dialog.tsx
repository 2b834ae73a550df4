// Adds an agent server inside a Linux distribution on Windows, and installs WSL if it is missing.

import { For, Match, Show, Switch } from "solid-js"
import { LoadingButton } from "#renderer/dialogs/wsl/button.tsx"
import { DistroCatalog } from "#renderer/dialogs/wsl/catalog.tsx"
import { isUnsupported } from "#renderer/dialogs/wsl/distros.ts"
import type { DistroStatus } from "#renderer/dialogs/wsl/readiness.ts"
import { DialogWslSetup } from "#renderer/dialogs/wsl/setup.tsx"
import {
  type AddWslServerController,
  type AddWslServerProps,
  useWslAddServerController
} from "#renderer/dialogs/wsl/wsl-controller.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { RadioButton, RadioButtonGroup } from "#renderer/kit/control/radio.tsx"
import { DialogBody, DialogFooter, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./wsl-dialog.css"

/**
 * `Switch` renders the first match, so the catalog must stand before the plain "ready" page, which
 * would otherwise hide it. States that no `Match` names, such as before the first answer, fall
 * through to the loading page, the one place where a load error is shown. The third condition ends
 * in `state()` so that its callback receives the state itself instead of `true`; the cast narrows
 * it to the two values the condition lets through.
 */
export function DialogAddWslServer(props: AddWslServerProps) {
  // Created once above the pages, so the selection and search outlive a change between the list
  // and the catalog.
  const controller = useWslAddServerController(props)
  // A function, because reading the model once here would freeze the page that is shown.
  const state = () => controller.model().runtimeState
  return (
    <DialogFrame fit containerClass="qv-wsl-dialog">
      <Switch fallback={<LoadingPage error={controller.loadError()} />}>
        <Match when={state() === "ready" && controller.view() === "catalog"}>
          <DistroCatalog controller={controller} />
        </Match>
        <Match when={state() === "ready"}>
          <InstalledDistros controller={controller} />
        </Match>
        <Match when={(state() === "pendingRestart" || state() === "unavailable") && state()}>
          {(setupState) => (
            <DialogWslSetup
              state={setupState() as "pendingRestart" | "unavailable"}
              error={controller.runtimeError()}
              busy={controller.model().busy}
              onInstall={controller.installWsl}
              onCheck={controller.probeRuntime}
              onClose={controller.close}
            />
          )}
        </Match>
      </Switch>
    </DialogFrame>
  )
}

/**
 * Shows either the failure or the indicator. An error replaces the indicator, and `role="alert"`
 * has screen readers announce it.
 */
function LoadingPage(props: { error: string | undefined }) {
  const { t } = useLanguage()
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t("wsl.server.add")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <Show when={props.error} fallback={<Loading />}>
          <p data-slot="wsl-error" role="alert">
            {props.error}
          </p>
        </Show>
      </DialogBody>
    </>
  )
}

/**
 * Used on the page before the state is known, and inside the list while distributions are still
 * being looked up.
 */
function Loading() {
  const { t } = useLanguage()
  return <DelayedLoadingStatus>{t("wsl.onboarding.loading")}</DelayedLoadingStatus>
}

/**
 * Shows the radio buttons as soon as there is a distribution to add, even while a listing runs.
 * With none, it waits for the listing to end before it calls the list empty, since an early answer
 * could be wrong. Unsupported distributions stay visible but disabled, so their status can explain
 * why. Cancel is blocked just while a server is being added, whereas the other controls follow the
 * wider `busy`.
 */
function InstalledDistros(props: { controller: AddWslServerController }) {
  const { t } = useLanguage()
  const model = () => props.controller.model()
  // Spread into `LoadingButton` before `label` is set. That order matters: the model's label is an
  // object with a key, and the translated string must replace it.
  const button = () => model().primaryButton
  // Read when nothing can be added. With two visible distributions and none addable, the reason is
  // that they have been added; with none visible, there is nothing installed. The results are the
  // ends of text keys, so a renamed key in the texts must be renamed here as well.
  const emptyReason = () => (model().visibleInstalledDistros.length > 0 ? "allDistrosAdded" : "noDistros")
  return (
    <>
      <DialogHeader hideClose>
        <DialogTitle>{t("wsl.server.add")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <header>
          <h3>{t("wsl.onboarding.installedDistros")}</h3>
          <Button
            size="compact"
            variant="ghost-muted"
            disabled={model().busy || props.controller.listing()}
            onClick={() => props.controller.refreshDistros()}
          >
            {t("wsl.onboarding.checkAgain")}
          </Button>
        </header>
        <Show
          when={model().addableInstalledDistros.length > 0}
          fallback={
            <Show when={!props.controller.listing()} fallback={<Loading />}>
              <p data-slot="wsl-empty">{t(`wsl.onboarding.${emptyReason()}`)}</p>
            </Show>
          }
        >
          <RadioButtonGroup
            hideLabel
            label={t("wsl.onboarding.installedDistros")}
            value={model().selectedDistro ?? ""}
            disabled={model().busy}
            onChange={props.controller.setSelectedDistro}
          >
            <For each={model().addableInstalledDistros}>
              {(distro) => (
                <RadioButton
                  value={distro.name}
                  label={distro.name}
                  disabled={isUnsupported(distro)}
                  description={<Status status={model().distroStatuses.get(distro.name)} />}
                />
              )}
            </For>
          </RadioButtonGroup>
        </Show>
        <Show when={model().installableDistros.length > 0}>
          <button
            type="button"
            data-slot="wsl-catalog"
            disabled={model().busy}
            onClick={() => props.controller.openCatalog()}
          >
            <span>{t("wsl.onboarding.needAnotherDistro")}</span>
            <span data-slot="wsl-hint">{t("wsl.onboarding.needAnotherDistroHint")}</span>
            <Icon name="chevron-right" />
          </button>
        </Show>
      </DialogBody>
      <DialogFooter>
        <Button
          size="small"
          variant="outline"
          disabled={props.controller.adding()}
          onClick={() => props.controller.close()}
        >
          {t("common.cancel")}
        </Button>
        <LoadingButton {...button()} label={t(button().label.key)} onClick={() => void props.controller.runPrimary()} />
      </DialogFooter>
    </>
  )
}

/**
 * Renders nothing while the status is undefined. Otherwise `status` is an accessor, so a change
 * from checking to ready updates the same element.
 */
function Status(props: { status: DistroStatus | undefined }) {
  const { t } = useLanguage()
  // The `in` check separates labels with parameters from those without, and lets the type checker
  // pair each key with the right arguments.
  function text({ label }: DistroStatus) {
    return "params" in label ? t(label.key, label.params) : t(label.key)
  }
  return (
    <Show when={props.status}>
      {(status) => (
        <span data-slot="wsl-status" data-tone={status().tone}>
          {text(status())}
        </span>
      )}
    </Show>
  )
}
