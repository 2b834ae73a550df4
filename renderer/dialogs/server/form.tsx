import { createEffect, Show } from "solid-js"
import type { ServerFields } from "#renderer/dialogs/server/entry.ts"
import { useServerPreview } from "#renderer/dialogs/server/preview.ts"
import type { ServerController } from "#renderer/dialogs/server/server-controller.ts"
import { ServerHealthIndicator } from "#renderer/dialogs/server/server-row.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField, type TextFieldProps } from "#renderer/kit/control/field/text-field.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./form.css"

export function ServerConnectionForm(props: { controller: ServerController }) {
  const { t } = useLanguage()
  const form = () => props.controller.form
  const reachable = useServerPreview(() => form().url)
  const action = () => (props.controller.isAddMode() ? "dialog.server.add.button" : "common.save")
  let address!: HTMLElement
  let cancel!: HTMLButtonElement

  // At the opening, and after a check: a field that was disabled has lost the focus.
  createEffect(() => form().busy || address.focus())

  function onKeyDown(event: KeyboardEvent & { currentTarget: HTMLElement }) {
    if (event.key === "Enter" && isComposing(event)) event.preventDefault()
    if (event.key !== "Escape") return
    event.stopPropagation()
    if (isComposing(event)) return
    // The dialog marks a form that was filled in, and one key must not take that away.
    if (event.currentTarget.matches("[data-typed]") && event.target !== cancel) cancel.focus()
    else props.controller.resetForm()
  }

  function submit(event: SubmitEvent) {
    event.preventDefault()
    void props.controller.submitForm()
  }

  const Field = (field: TextFieldProps & { name: keyof ServerFields }) => (
    <TextField
      autocomplete="off"
      spellcheck={false}
      label={t(`dialog.server.add.${field.name}`)}
      placeholder={t(
        `dialog.server.add.${field.name === "url" ? "placeholder" : (`${field.name}Placeholder` as const)}`
      )}
      disabled={form().busy}
      value={form()[field.name]}
      onChange={(text) => props.controller.change(field.name, text)}
      {...field}
    />
  )

  return (
    <form data-component="server-form" data-takes-escape novalidate onSubmit={submit} on:keydown={onKeyDown}>
      <Field
        name="url"
        ref={(element) => (address = element)}
        validationState={form().problem ? "invalid" : "valid"}
        error={t(form().problem ?? "dialog.server.add.error")}
      />
      <Field name="name" />
      <div data-slot="server-form-credentials">
        <Field name="username" />
        <Field name="password" type="password" autocomplete="new-password" />
      </div>
      <footer>
        <p role="status">
          <Show when={reachable() !== undefined && !form().problem}>
            <ServerHealthIndicator health={{ healthy: reachable() === true }} />
            {t(reachable() ? "dialog.server.preview.found" : "dialog.server.preview.missing")}
          </Show>
        </p>
        <Button ref={cancel} size="small" variant="outline" onClick={() => props.controller.resetForm()}>
          {t("common.cancel")}
        </Button>
        <Button type="submit" size="small" variant="contrast" disabled={form().busy}>
          {t(form().busy ? "dialog.server.add.checking" : action())}
        </Button>
      </footer>
    </form>
  )
}
