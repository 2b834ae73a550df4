// The dialogs for choosing models. The first screen needs none of them, so each is loaded on demand.

import type { JSX } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createSessionOwnership } from "#renderer/prompt/composer/ownership.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/**
 * Has to be called while a component is being set up, because it reads contexts. The returned
 * functions can then run later, for example from click handlers.
 */
export function useModelDialogs() {
  const dialog = useDialog()
  const sdk = useSDK()
  const { general } = useSettings()
  const { t } = useLanguage()
  const ownership = createSessionOwnership(useSessionKey().sessionKey)
  // A function, so that an open dialog asks for the directory of the present SDK instead of
  // keeping the first one.
  const directory = () => sdk().directory

  /** Shows nothing if the user has changed the session while the dialog was loading. */
  async function show<Module>(loading: Promise<Module>, render: (module: Module) => JSX.Element, onClose?: () => void) {
    try {
      // `capture()` runs when the dialog is requested, not when its module arrives, so the check
      // refers to the session in which the user asked for it.
      await dialog.load(loading, render, { isWanted: ownership.capture().current, onClose })
    } catch (error) {
      // The error ends here, so callers can ignore the returned promise.
      console.error("Could not load a model dialog", error)
      showToast({ variant: "error", title: t("common.requestFailed") })
    }
  }

  const connect = (onClose?: () => void) =>
    show(
      import("#renderer/dialogs/provider/connect.tsx"),
      (loaded) => <loaded.DialogConnectProvider directory={directory} />,
      onClose
    )

  const enterKey = (providerID: string) =>
    show(import("#renderer/dialogs/provider/connect.tsx"), (loaded) => {
      // The controller is created inside the render callback, because its module is only available
      // then. The provider is selected before the dialog is created, so the dialog starts with
      // that provider.
      const controller = loaded.useProviderConnectController()
      controller.select(providerID)
      return <loaded.DialogConnectProvider controller={controller} directory={directory} />
    })

  // The setting is read on each call. Both branches reduce their module to the component itself,
  // so one render function serves either layout.
  const manage = (model: ModelSelection, onClose?: () => void) =>
    show(
      general.newLayoutDesigns()
        ? import("#renderer/dialogs/model/manage.tsx").then((loaded) => loaded.DialogModelVisibility)
        : import("#renderer/dialogs/model/classic.tsx").then((loaded) => loaded.DialogManageModels),
      (ManageModels) => <ManageModels model={model} directory={directory} />,
      onClose
    )

  /** If there are no models, shows the dialog for connecting a provider instead. */
  const select = (model: ModelSelection, onClose?: () => void) =>
    model.list().length === 0
      ? connect(onClose)
      : show(
          import("#renderer/prompt/model/model-dialog.tsx"),
          (loaded) => (
            <loaded.DialogSelectModel
              model={model}
              onConnect={() => connect(onClose)}
              onManage={() => manage(model, onClose)}
            />
          ),
          onClose
        )

  // `select` hands its own `onClose` on to `connect` and `manage`. Those two are also returned for
  // callers that have their own model list, such as the model popover.
  return { select, connect, enterKey, manage }
}
