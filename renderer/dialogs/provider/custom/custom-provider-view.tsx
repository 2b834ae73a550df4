// The form for a service that speaks OpenAI's protocol and that no catalog lists.

import { createComputed, createEffect, createSignal, For, Show, untrack } from "solid-js"
import { parseBaseURL } from "#common/provider/provider-address.ts"
import { createCustomProvider } from "#renderer/dialogs/provider/custom/custom-provider-controller.ts"
import { DiscoveredModelList, PairRows } from "#renderer/dialogs/provider/custom/custom-provider-rows.tsx"
import { type EditedProvider, keepsCredentials } from "#renderer/dialogs/provider/custom/edit.ts"
import type { Field } from "#renderer/dialogs/provider/custom/validate.ts"
import { exactFieldProps, KeyNote, ProviderForm } from "#renderer/dialogs/provider/form.tsx"
import { needsKey, type Preset } from "#renderer/dialogs/provider/presets.ts"
import { RestartWarning } from "#renderer/dialogs/provider/restart-warning.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Collapsible } from "#renderer/kit/panel/collapsible.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./custom-provider-view.css"

/**
 * Shows the provider form, here in a dialog for an existing entry, while CustomProviderForm also
 * takes a preset or nothing at all. One controller per form holds the field values, their errors,
 * the discovery state and the saving state; the components read it and hand input back to it. The
 * preset and the edited entry are read once at creation and settle which fields stand on top and
 * which in the collapsible section. Failures return through the same controller, where they can
 * open that section, focus the key field, and change the problem text and the submit button.
 */
export function DialogEditProvider(props: { provider: EditedProvider }) {
  const { t } = useLanguage()
  return (
    <DialogFrame size="large" bodyLayout="edge-to-edge">
      <DialogHeader closeLabel={t("common.close")}>
        <DialogTitle>{t("provider.custom.edit.title", { provider: props.provider.name })}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <CustomProviderForm edited={props.provider} />
      </DialogBody>
    </DialogFrame>
  )
}

/**
 * With neither preset nor edited, the form describes a new service from scratch. Both may also be
 * given together, in which case the preset still decides the layout and the introductory texts are
 * left out.
 */
interface CustomProviderFormProps {
  preset?: Preset | undefined
  edited?: EditedProvider | undefined
  onTitle?: (title: string) => void
}

/** Fields that are already known, or can be derived from the address, are under "advanced". */
export function CustomProviderForm(props: CustomProviderFormProps) {
  // The setup below runs once per mounted form. Only what is read inside functions, computations
  // and JSX follows later changes.
  const { t } = useLanguage()
  // Untracked, as these values only seed the controller and the layout. Passing another preset or
  // entry to a mounted form has no effect on it; it has to be mounted anew.
  const [initialPreset, edited] = untrack(() => [props.preset, props.edited] as const)
  const custom = createCustomProvider(initialPreset, edited)
  const { form, discovery } = custom
  // Local here means a preset that needs no key. A form without a preset is never treated as
  // local, even if its address points to this computer.
  const isLocal = initialPreset !== undefined && !needsKey(initialPreset)
  // A local preset shows the address, another preset shows the key, and a form without a preset
  // shows both. For a preset that needs a key, this leaves name, providerID and baseURL for the
  // advanced section.
  const mainFields: readonly Field[] = isLocal ? ["baseURL"] : initialPreset ? ["apiKey"] : ["baseURL", "apiKey"]
  const advancedFields = (["name", "providerID", "baseURL", "apiKey"] as const).filter(
    (name) => !mainFields.includes(name)
  )
  // A computation runs during setup, so the parent has a title before this form's JSX is created.
  // It runs again when the name or the language changes, and an emptied name falls back to the
  // preset's.
  createComputed(() =>
    props.onTitle?.(
      initialPreset
        ? t("provider.connect.title", { provider: form.name || initialPreset.name })
        : t("provider.custom.title")
    )
  )
  // A service on this computer needs no input, so its models are loaded at once.
  if (isLocal) void custom.fetchModels()

  // Covers only what the collapsed section would hide: its own fields, and the model and header
  // rows, which are in it for any preset. A rejected key counts only for a local preset, since
  // otherwise the key field is on top.
  const hasHiddenError = () =>
    advancedFields.some((name) => form.err[name]) ||
    form.err.models !== undefined ||
    (discovery.store.authRejected && advancedFields.includes("apiKey")) ||
    [...form.models, ...form.headers].some(({ err }) => err.key || err.value)
  // Starts open only when an entry is edited without a preset, as such an entry already has a
  // name, an id and models to look at.
  const [isAdvanced, setAdvanced] = createSignal(edited !== undefined && !initialPreset)
  // Only ever opens the section. The user may close it again despite an error, and it stays closed
  // until one of the values read by hasHiddenError changes.
  createComputed(() => hasHiddenError() && setAdvanced(true))

  // Assigned by the ref in Fields. The collapsible content is mounted even while closed, so the
  // element exists wherever the key field is placed.
  let keyField!: HTMLInputElement | HTMLTextAreaElement
  // Selects a rejected key, so that pasting replaces it, unless the user has moved on to another field.
  createEffect(() => {
    const focused = document.activeElement
    // The rejection is read first, so the effect tracks it on each run; the focused element isn't
    // reactive. Focus in another input is respected, but focus on a button, such as the submit
    // button just pressed, is taken over. Effects run after computations and rendering, so a
    // section opened in the same update is already visible and its field can take focus.
    if (!custom.isKeyRejected() || (focused !== keyField && focused?.matches("input"))) return
    keyField.focus()
    keyField.select()
  })

  /** Returns the value that an empty field stands for. */
  function placeholder(name: Field) {
    // Comes before the address checks, as a kept key doesn't depend on them. It tells the user
    // that leaving the field empty doesn't mean that no key is stored.
    if (name === "apiKey" && custom.keepsKey()) return t("provider.custom.edit.keyKept")
    // Name and id can be derived only from an address that parses. Until then, these fields show
    // the general placeholder text at the end.
    if (parseBaseURL(form.baseURL) && name === "name") return custom.defaults().name
    if (parseBaseURL(form.baseURL) && name === "providerID") return custom.defaults().id
    return t(`provider.custom.field.${name}.placeholder`)
  }

  // Used twice, with two lists that don't overlap, so a field is rendered once and there is a
  // single key input for the ref. The first main field gets the focus. The id of an edited entry
  // is locked, because it is the entry's key in the configuration.
  const Fields = (fields: { names: readonly Field[] }) => (
    <For each={fields.names}>
      {(name) => (
        <TextField
          {...exactFieldProps(form.err[name])}
          name={name}
          label={t(`provider.custom.field.${name}.label`)}
          placeholder={placeholder(name)}
          value={form[name]}
          onChange={(value) => custom.setField(name, value)}
          autofocus={name === mainFields[0]}
          disabled={name === "providerID" && edited !== undefined}
          {...(name === "apiKey" && {
            // A function ref gets through the spread and fills keyField. KeyDescription is a const
            // declared further down, which works because Fields is first called from the returned
            // JSX, after both exist.
            ref: (element: typeof keyField) => (keyField = element),
            type: "password",
            description: <KeyDescription />
          })}
        />
      )}
    </For>
  )

  // Follows the address as it is typed: changing only the path keeps the origin and with it the
  // credentials, while another host, port or scheme shows that the key will be dropped.
  const KeyDescription = () => (
    <Show when={!edited || keepsCredentials(edited, form.baseURL)} fallback={t("provider.custom.edit.keyDropped")}>
      <KeyNote
        preset={custom.preset()}
        fallback={t(`provider.custom.field.apiKey.${isAdvanced() ? "description" : "optional"}`)}
      />
    </Show>
  )

  // A discovery error takes precedence over the missing models error. The hint about entering
  // models by hand is added only to a discovery error that isn't a rejection, since with a
  // rejected key the key is what needs changing.
  function problem() {
    const { error, authRejected } = discovery.store
    const text = error ?? form.err.models
    return text ? { text, hint: error && !authRejected ? t("provider.custom.discovery.byHand") : undefined } : undefined
  }

  // Saving is checked first, so its label wins if a discovery is pending at the same time. The
  // button is disabled in both states.
  function action() {
    if (custom.saving()) return t("common.saving")
    if (discovery.store.pending) return t("provider.custom.discovery.pending")
    return t(edited ? "common.save" : "provider.connect.apiKey.submit")
  }

  // The discovered models appear in one of two places: on top for a local preset, otherwise in the
  // advanced section above the rows for models typed by hand. The two conditions exclude each
  // other, so the list isn't shown twice.
  return (
    <ProviderForm
      onSubmit={() => void custom.submit()}
      problem={problem()}
      warning={
        <Show when={custom.restartsFolders()}>
          <RestartWarning />
        </Show>
      }
      actions={
        <Button
          type="submit"
          variant="contrast"
          disabled={custom.saving() || discovery.store.pending || custom.isKeyRejected()}
        >
          {action()}
        </Button>
      }
    >
      <Show when={initialPreset && !isLocal && !edited}>
        <p>{t("provider.connect.apiKey.description", { provider: initialPreset?.name ?? "" })}</p>
      </Show>
      <Show when={isLocal && !edited}>
        <p>{t("provider.connect.local.description")}</p>
      </Show>
      <Fields names={mainFields} />
      <Show when={isLocal && discovery.store.models}>
        <DiscoveredModelList custom={custom} />
      </Show>
      <Collapsible variant="ghost" forceMount open={isAdvanced()} onOpenChange={setAdvanced}>
        <Collapsible.Trigger type="button">
          {t("provider.custom.advanced")}
          <Collapsible.Arrow />
        </Collapsible.Trigger>
        <Collapsible.Content data-slot="custom-advanced" hidden={!isAdvanced()}>
          <div data-slot="custom-fields">
            <Fields names={advancedFields} />
          </div>
          <section data-slot="custom-section">
            <header>
              <h3>{t("provider.custom.models.label")}</h3>
              <Button
                size="compact"
                variant="ghost-accent"
                icon="reload"
                disabled={discovery.store.pending}
                onClick={() => void custom.fetchModels()}
              >
                {t("provider.custom.discovery.fetch")}
              </Button>
            </header>
            <Show when={!isLocal && discovery.store.models}>
              <DiscoveredModelList custom={custom} />
            </Show>
            <PairRows custom={custom} list="models" />
          </section>
          <section data-slot="custom-section">
            <header>
              <h3>{t("provider.custom.headers.label")}</h3>
            </header>
            <PairRows custom={custom} list="headers" />
          </section>
        </Collapsible.Content>
      </Collapsible>
    </ProviderForm>
  )
}
