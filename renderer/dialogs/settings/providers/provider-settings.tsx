/*
 * Renders the provider page of the settings: the connected providers with their actions, then the
 * ones on offer. SettingsProviders creates one controller, reads both lists from it and hands it
 * down, so that a row's button and the removal dialog act on the same state. A row passes its
 * provider to removal.ask; RemovalDialog shows what the removal state holds and sends the answer
 * back through confirm or cancel. The rows keep no state of their own and read their props again
 * whenever the controller's lists change.
 */
import { For, Index, type JSX, type ParentProps, Show } from "solid-js"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { CUSTOM_ID, noteOf } from "#renderer/dialogs/provider/picker.tsx"
import {
  type ConnectedProvider,
  createProviderSettings
} from "#renderer/dialogs/settings/providers/provider-settings-controller.tsx"
import { SettingsServerPicker } from "#renderer/dialogs/settings/server/picker.tsx"
import { EmptyList, Section, SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsDescription, SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

type Controller = ReturnType<typeof createProviderSettings>

export function SettingsProviders() {
  const providers = createProviderSettings()
  const { t } = useLanguage()
  // The custom entry goes last, behind the suggestions. Its CUSTOM_ID reaches connect the same way
  // as a provider's id.
  const offers = () => [...providers.suggested(), { id: CUSTOM_ID, name: t("settings.providers.tag.custom") }]
  // Without a key from noteOf, the falsy value itself is returned, so t is not called and the row
  // has no description.
  function note(id: string) {
    const key = noteOf(id)
    return key && t(key)
  }

  // Index ties a connected row to its position and hands the provider over as a signal, so fresh
  // data for a position updates the row in place instead of building it anew.
  return (
    <SettingsPage
      title={t("settings.tab.providers")}
      actions={
        <>
          <SettingsServerPicker />
          <Button size="small" variant="outline" icon="plus" onClick={() => providers.connect()}>
            {t("command.provider.connect")}
          </Button>
        </>
      }
    >
      <Section title={t("settings.providers.section.connected")}>
        <Index
          each={providers.connected()}
          fallback={
            <EmptyList message={t(providers.ready() ? "settings.providers.connected.empty" : "common.loading")} />
          }
        >
          {(provider) => <ConnectedRow provider={provider()} controller={providers} />}
        </Index>
      </Section>
      <SettingsDescription>{t("settings.providers.restarts")}</SettingsDescription>
      <Section title={t("dialog.provider.group.popular")}>
        <For each={offers()}>
          {({ id, name }) => (
            <ProviderRow id={id} name={name} description={note(id)}>
              <RowAction text={t("settings.providers.connect")} name={name} onClick={() => providers.connect(id)} />
            </ProviderRow>
          )}
        </For>
      </Section>
      <RemovalDialog removal={providers.removal} />
    </SettingsPage>
  )
}

/**
 * The two groups of buttons are independent: custom data brings edit and remove, the source "api"
 * brings reconnect and disconnect. A provider from "env" without custom data gets neither.
 */
function ConnectedRow(props: { provider: ConnectedProvider; controller: Controller }) {
  const { t, plural } = useLanguage()
  const name = () => props.provider.name
  // A base URL takes precedence over the text of the source. With the source "env" and two models,
  // the description reads "From an environment variable · 2 models".
  const source = () => props.provider.custom?.baseURL ?? t(`settings.providers.source.${props.provider.source}`)
  const ask = () => props.controller.removal.ask(props.provider)
  return (
    <ProviderRow
      id={props.provider.id}
      name={name()}
      description={`${source()} · ${plural("settings.providers.models", props.provider.modelCount)}`}
    >
      <Show when={props.provider.custom}>
        {(custom) => (
          <>
            <RowAction text={t("common.edit")} name={name()} onClick={() => props.controller.edit(custom())} />
            <RowAction text={t("settings.providers.remove")} name={name()} onClick={ask} />
          </>
        )}
      </Show>
      <Show when={props.provider.source === "api"}>
        <RowAction
          text={t("settings.providers.reconnect")}
          name={name()}
          onClick={() => props.controller.connect(props.provider.id)}
        />
        <RowAction text={t("settings.providers.disconnect")} name={name()} onClick={ask} />
      </Show>
    </ProviderRow>
  )
}

const ProviderRow = (props: ParentProps<{ id: string; name: string; description: JSX.Element }>) => (
  <SettingsRow
    label={
      <>
        <ProviderIcon id={props.id} />
        {props.name}
      </>
    }
    description={props.description}
  >
    {props.children}
  </SettingsRow>
)

/**
 * The name is added to the accessible label because several rows show the same button text.
 */
const RowAction = (props: { text: string; name: string; onClick: () => void }) => (
  <Button size="compact" variant="outline" aria-label={`${props.text} ${props.name}`} onClick={() => props.onClick()}>
    {props.text}
  </Button>
)

function RemovalDialog(props: { removal: Controller["removal"] }) {
  const { t } = useLanguage()
  // With no provider in question this yields "disconnect", so the text keys can be resolved even
  // then.
  const kind = () => (props.removal.provider()?.custom ? "remove" : "disconnect")
  return (
    <ConfirmationDialog
      {...props.removal.state}
      title={t(`settings.providers.${kind()}.title`)}
      description={
        <>
          {t(`settings.providers.${kind()}.description`)}
          <br />
          {t("settings.server.restarts")}
        </>
      }
      target={props.removal.provider()?.name}
      confirmLabel={t(`settings.providers.${kind()}`)}
      cancelLabel={t("common.cancel")}
      onConfirm={props.removal.confirm}
      onCancel={props.removal.cancel}
    />
  )
}
