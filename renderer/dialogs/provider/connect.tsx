// The dialog that gives the server access to a provider of models.

import { useParams } from "@solidjs/router"
import { type Accessor, createSignal, Show, untrack } from "solid-js"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { ProviderConnection } from "#renderer/dialogs/provider/connection/connection-view.tsx"
import { CustomProviderForm } from "#renderer/dialogs/provider/custom/custom-provider-view.tsx"
import { findEntryOfPreset } from "#renderer/dialogs/provider/custom/edit.ts"
import { CUSTOM_ID, ProviderPicker } from "#renderer/dialogs/provider/picker.tsx"
import { needsKey, presetOf } from "#renderer/dialogs/provider/presets.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useProviders } from "#renderer/state/model/providers.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import "./connect.css"

interface ConnectProviderProps {
  /** The directory of the route unless given. */
  directory?: Accessor<string | undefined> | undefined
  /** If a provider is selected in it, the dialog opens there. */
  controller?: ReturnType<typeof useProviderConnectController>
}

export function DialogConnectProvider(props: ConnectProviderProps) {
  const { t } = useLanguage()
  const sync = useServerSync()
  const params = useParams<{ dir?: string }>()
  const directory = () => props.directory?.() ?? decodeSegment(params.dir)
  const providers = useProviders(directory)
  const controller = untrack(() => props.controller) ?? useProviderConnectController()
  const [title, setTitle] = createSignal("")
  /** Returns whether the view had a step of its own to go back to. */
  let stepBack: (() => boolean) | undefined

  function SelectedProvider(selected: { id: string }) {
    // Decided once: saving a preset adds it to the catalog, and the form must not change while the user is in it.
    const id = untrack(() => selected.id)
    const preset = presetOf(id)
    const catalogProvider = providers.all().get(id) ?? sync().data.provider.all.get(id)
    // No catalog knows the models on the user's own computer.
    const isCustom = id === CUSTOM_ID || (preset !== undefined && !(catalogProvider && needsKey(preset)))
    // Connecting a service on this computer again edits its existing entry.
    const edited = preset && findEntryOfPreset(preset, sync().data.config)
    stepBack = undefined
    setTitle(t("provider.custom.title"))
    return (
      <>
        <Show when={!isCustom} fallback={<CustomProviderForm preset={preset} edited={edited} onTitle={setTitle} />}>
          <ProviderConnection
            provider={catalogProvider ?? { id, name: id, options: {}, models: {} }}
            directory={directory()}
            setBack={(handler) => (stepBack = handler)}
            onTitle={setTitle}
          />
        </Show>
      </>
    )
  }

  return (
    <DialogFrame size="large" bodyLayout="edge-to-edge" containerClass="qv-connect-dialog">
      <DialogHeader closeLabel={t("common.close")}>
        <Show when={controller.selected()}>
          {(id) => (
            <div data-slot="connect-lead">
              <IconButton
                icon="arrow-left"
                variant="ghost"
                aria-label={t("common.goBack")}
                onClick={() => stepBack?.() || controller.back()}
              />
              <ProviderIcon id={id() === CUSTOM_ID ? "synthetic" : id()} />
            </div>
          )}
        </Show>
        <DialogTitle>{controller.selected() ? title() : t("command.provider.connect")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <Show
          when={controller.selected()}
          keyed
          fallback={<ProviderPicker providers={providers} onSelect={controller.select} />}
        >
          {(id) => <SelectedProvider id={id} />}
        </Show>
      </DialogBody>
    </DialogFrame>
  )
}

export function useProviderConnectController(options: { onBack?: () => void } = {}) {
  const [selected, setSelected] = createSignal<string>()
  return { selected, select: (id: string) => void setSelected(id), back: options.onBack ?? (() => void setSelected()) }
}
