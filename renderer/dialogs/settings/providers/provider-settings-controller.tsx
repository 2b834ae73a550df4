// Lists the providers that a server is connected to, and connects, edits and removes them.

import { createMemo, createSignal, type JSX } from "solid-js"
import type { ProviderInfo } from "#common/records/provider.ts"
import { useSelectableModels } from "#renderer/dialogs/model/selectable.ts"
import { DialogConnectProvider, useProviderConnectController } from "#renderer/dialogs/provider/connect.tsx"
import { DialogEditProvider } from "#renderer/dialogs/provider/custom/custom-provider-view.tsx"
import { editableProvider, type EditedProvider } from "#renderer/dialogs/provider/custom/edit.ts"
import { presets } from "#renderer/dialogs/provider/presets.ts"
import { noDirectory, SettingsServerScope } from "#renderer/dialogs/settings/server/scope.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createState } from "#renderer/kit/state.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useModels } from "#renderer/state/model/models.ts"
import { useProviders } from "#renderer/state/model/providers.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export interface ConnectedProvider extends Pick<ProviderInfo, "id" | "name"> {
  /** Where the credentials come from. Only a stored key and a custom entry can be removed here. */
  source: "account" | "custom" | "api" | "env" | "config" | "builtIn"
  /**
   * Undefined for the platform's model picker provider and where no editable entry is found. A
   * removal uses it to decide whether the configuration has to change too.
   */
  custom: EditedProvider | undefined
  /**
   * Counts the selectable models; zero hides a built-in provider from the list.
   */
  modelCount: number
}

export function createProviderSettings() {
  const sync = useServerSync()
  const dialog = useDialog()
  const { modelPickerProvider } = usePlatform()
  const providers = useProviders(noDirectory)
  const models = useSelectableModels(useModels())

  function describe({ id, name, source }: ProviderInfo): ConnectedProvider {
    const custom = id === modelPickerProvider ? undefined : editableProvider(id, sync().data.config)
    const accountOrCustom = id === modelPickerProvider ? "account" : custom && "custom"
    const modelCount = models().filter(({ provider }) => provider.id === id).length
    // A "custom" from the server without an editable entry becomes "builtIn". Other sources, such
    // as "env", pass through unless one of the two cases above applies.
    return { id, name, custom, modelCount, source: accountOrCustom ?? (source === "custom" ? "builtIn" : source) }
  }
  const connected = createMemo(() =>
    providers
      .connected()
      .map(describe)
      .filter(({ source, modelCount }) => source !== "builtIn" || modelCount > 0)
  )

  /** A dialog gets the contexts of the page that opened the settings, so the selected server is provided again. */
  const openDialog = (view: () => JSX.Element) =>
    void dialog.push(() => <SettingsServerScope>{view()}</SettingsServerScope>)

  function connect(id?: string) {
    // With an ID, that provider is selected before the dialog opens, and going back closes the
    // dialog. Without one, nothing is selected here.
    const controller = useProviderConnectController(id === undefined ? {} : { onBack: dialog.close })
    if (id !== undefined) controller.select(id)
    openDialog(() => <DialogConnectProvider controller={controller} directory={noDirectory} />)
  }

  return {
    ready: () => sync().ready,
    connected,
    // Compared with the filtered list, so a preset whose built-in provider has no models is still
    // suggested.
    suggested: () => presets.filter((preset) => !connected().some(({ id }) => id === preset.id)),
    connect,
    edit: (provider: EditedProvider) => openDialog(() => <DialogEditProvider provider={provider} />),
    removal: createRemoval()
  }
}

/** Asks for confirmation: a stored key can't be read back, so a removal can't be undone. */
function createRemoval() {
  const serverSDK = useServerSDK()
  const serverSync = useServerSync()
  const { t } = useLanguage()
  // The chosen provider stays set after the dialog closes, until the next `ask` replaces it.
  const [provider, setProvider] = createSignal<ConnectedProvider>()
  const [state, update] = createState<{ open: boolean; busy: boolean; error?: string }>({ open: false, busy: false })

  function ask(chosen: ConnectedProvider) {
    setProvider(chosen)
    // Clears the error of an earlier attempt, which cancelling leaves in place.
    update((draft) => Object.assign(draft, { open: true, error: undefined }))
  }

  async function confirm() {
    const chosen = provider()
    // `busy` blocks a second removal while the first is awaited, as after a double click.
    if (!chosen || state.busy) return
    update((draft) => Object.assign(draft, { busy: true, error: undefined }))
    try {
      await remove(chosen)
      // Closes only after success. A failure keeps the dialog open with its error, and a retry
      // repeats the steps from the start.
      update((draft) => (draft.open = false))
    } catch (error) {
      console.warn(`Could not disconnect the provider "${chosen.id}"`, error)
      update((draft) => (draft.error = formatServerError(error, t)))
    }
    // Reached on both paths, because the catch doesn't rethrow.
    update((draft) => (draft.busy = false))
  }

  async function remove({ id, name, custom }: ConnectedProvider) {
    // Both are read before the first await, so the steps keep using the same client and mirror
    // even if another server is selected meanwhile.
    const { client } = serverSDK()
    const sync = serverSync()
    // The key is removed first: without the entry, it would be sent to the catalog's provider of that id.
    await client.auth.remove({ providerID: id })
    // The entry is set to null under its ID; a provider without a custom entry leaves the
    // configuration untouched.
    if (custom) await sync.updateConfig({ provider: { [id]: null } })
    await client.global.dispose()
    // The check below reads the list of connected providers, so the refresh has to finish first.
    // The provider may still be connected, for instance through the environment, and the toast
    // then says that it remains instead of reporting success.
    await sync.refreshProviders()
    if (sync.data.provider.connected.includes(id)) showToast(t("settings.providers.toast.remains", { provider: name }))
    else showToast({ variant: "success", title: t("settings.providers.toast.disconnected", { provider: name }) })
  }

  // Cancelling just closes the dialog; a removal that is already under way goes on.
  return { provider, state, ask, confirm, cancel: () => update((draft) => (draft.open = false)) }
}
