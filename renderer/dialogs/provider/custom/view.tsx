// The form for a service that speaks OpenAI's protocol and that no catalogue lists.

import { createComputed, createEffect, For, Show, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { exactField, KeyNote, ProviderForm } from "../form.tsx"
import { needsKey, type Preset, presets } from "../presets.ts"
import { createCustomProvider } from "./controller.ts"
import { type EditedProvider, keepsCredentials } from "./edit.ts"
import { DiscoveredModelList, PairRows } from "./rows.tsx"
import type { Field } from "./validate.ts"
import "./view.css"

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

interface CustomProviderFormProps {
  preset?: Preset | undefined
  edited?: EditedProvider
  onTitle?: (title: string) => void
}

export function CustomProviderForm(props: CustomProviderFormProps) {
  const { t } = useLanguage()
  const [first, edited] = untrack(() => [props.preset, props.edited] as const)
  const custom = createCustomProvider(first, edited)
  const { form, discovery } = custom
  createComputed(() =>
    props.onTitle?.(first ? t("provider.connect.title", { provider: form.name }) : t("provider.custom.title"))
  )
  // A service on this computer needs nothing typed.
  if (first && !needsKey(first)) custom.fetchModels()

  let keyField!: HTMLInputElement | HTMLTextAreaElement
  // The next key that she pastes replaces the refused one, unless she has gone on to another field.
  createEffect(() => {
    if (!custom.keyRejected() || document.activeElement?.matches("input")) return
    keyField.focus()
    keyField.select()
  })

  const field = (name: Field) => ({
    ...exactField(form.err[name]),
    name,
    label: t(`provider.custom.field.${name}.label`),
    placeholder: t(`provider.custom.field.${name}.placeholder`),
    value: form[name],
    onChange: (value: string) => custom.setField(name, value)
  })

  function problem() {
    const { error, authRejected } = discovery.store
    const text = error ?? form.err.models
    return text ? { text, hint: error && !authRejected ? t("provider.custom.discovery.byHand") : undefined } : undefined
  }

  function action() {
    if (custom.saving()) return t("common.saving")
    if (discovery.store.pending) return t("provider.custom.discovery.pending")
    return t(custom.mustDiscover() ? "common.continue" : "common.save")
  }

  return (
    <ProviderForm
      onSubmit={custom.submit}
      problem={problem()}
      actions={
        <Button
          type="submit"
          variant="contrast"
          disabled={custom.saving() || discovery.store.pending || custom.keyRejected()}
        >
          {action()}
        </Button>
      }
    >
      <Show when={!first && !edited}>
        <div data-slot="custom-presets" role="group" aria-label={t("dialog.provider.group.popular")}>
          <For each={presets}>
            {(preset) => (
              <Button
                size="compact"
                variant={custom.preset() === preset ? "outline-accent" : "outline-muted"}
                aria-pressed={custom.preset() === preset}
                onClick={() => custom.choosePreset(preset)}
              >
                {preset.name}
              </Button>
            )}
          </For>
        </div>
      </Show>
      <div data-slot="custom-fields">
        <TextField {...field("name")} autofocus={!first} />
        <TextField {...field("providerID")} disabled={edited !== undefined} />
        <TextField {...field("baseURL")} />
        <TextField
          {...field("apiKey")}
          ref={(element) => (keyField = element)}
          {...(custom.keepsKey() && { placeholder: t("provider.custom.edit.keyKept") })}
          type="password"
          autofocus={first !== undefined}
          description={
            <Show
              when={!edited || keepsCredentials(edited, form.baseURL)}
              fallback={t("provider.custom.edit.keyDropped")}
            >
              <KeyNote preset={custom.preset()} fallback={t("provider.custom.field.apiKey.description")} />
            </Show>
          }
        />
      </div>
      <section data-slot="custom-section">
        <header>
          <h3>{t("provider.custom.models.label")}</h3>
          <Button
            size="compact"
            variant="ghost-accent"
            icon="reload"
            disabled={discovery.store.pending}
            onClick={custom.fetchModels}
          >
            {t("provider.custom.discovery.fetch")}
          </Button>
        </header>
        <Show when={discovery.store.models}>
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
    </ProviderForm>
  )
}
