import "./form.css"
import { type Accessor, createEffect, createMemo, createSignal, onCleanup, Show } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import { isSecure } from "#common/network/loopback.ts"
import { completeAddress, type ServerFields } from "#renderer/dialogs/server/entry.ts"
import type { ServerController } from "#renderer/dialogs/server/server-controller.ts"
import { ServerHealthIndicator } from "#renderer/dialogs/server/server-row.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField, type TextFieldProps } from "#renderer/kit/control/field/text-field.tsx"
import { Card, CardDescription, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { checkServerHealth } from "#renderer/sync/server/health.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

export function ServerConnectionForm(props: { controller: ServerController }) {
  const { t } = useLanguage()
  const form = () => props.controller.form
  const isReachable = useServerPreview(() => form().url)
  const action = () => (props.controller.isAddMode() ? "dialog.server.add.button" : "common.save")
  let addressField!: HTMLElement
  let cancelButton!: HTMLButtonElement

  // Focuses the address at first, and again after each check, as a field loses the focus while it is disabled.
  createEffect(() => form().busy || addressField.focus())

  function onKeyDown(event: KeyboardEvent & { currentTarget: HTMLElement }) {
    if (event.key === "Enter" && isComposing(event)) event.preventDefault()
    if (event.key !== "Escape") return
    event.stopPropagation()
    if (isComposing(event)) return
    // The dialog marks a form with typed text. Escape must not discard it, so it focuses the Cancel button instead.
    if (event.currentTarget.matches("[data-typed]") && event.target !== cancelButton) cancelButton.focus()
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
        ref={(element) => (addressField = element)}
        validationState={form().problem ? "invalid" : "valid"}
        error={t(form().problem ?? "dialog.server.add.error")}
      />
      <Field name="name" />
      <div data-slot="server-form-credentials">
        <Field name="username" />
        <Field name="password" type="password" />
      </div>
      <NotEncryptedWarning typed={form().url} />
      <footer>
        <p role="status">
          <Show when={isReachable() !== undefined && !form().problem}>
            <ServerHealthIndicator health={{ healthy: isReachable() === true }} />
            {t(isReachable() ? "dialog.server.preview.found" : "dialog.server.preview.missing")}
          </Show>
        </p>
        <Button ref={cancelButton} size="small" variant="outline" onClick={() => props.controller.resetForm()}>
          {t("common.cancel")}
        </Button>
        <Button type="submit" size="small" variant="contrast" disabled={form().busy}>
          {t(form().busy ? "dialog.server.add.checking" : action())}
        </Button>
      </footer>
    </form>
  )
}

/** Says how to encrypt the connection, unless the address is one on this computer or has https. */
function NotEncryptedWarning(props: { typed: string }) {
  const { t } = useLanguage()
  const address = createMemo(() => URL.parse(completeAddress(props.typed) ?? ""))
  const tunnel = () => `ssh -L 4777:localhost:${address()?.port || 80} ${address()?.hostname}`
  return (
    <Show when={address() && !isSecure(address()!)}>
      <Card variant="warning" role="status">
        <CardTitle>
          <Icon name="warning" />
          {t("dialog.server.notEncrypted")}
        </CardTitle>
        <CardDescription>
          {t("dialog.server.notEncrypted.advice", { command: tunnel(), address: "http://localhost:4777" })}
        </CardDescription>
      </Card>
    </Show>
  )
}

const TYPING_PAUSE_MS = 300
const PREVIEW_TIMEOUT_MS = 5000

/**
 * Whether a server answers at the address being typed, or undefined while that is unknown. No credentials are sent,
 * since "firm.co" is a valid address on the way to "firm.com".
 */
function useServerPreview(typed: Accessor<string>) {
  const { fetch } = usePlatform()
  const address = createMemo(() => completeAddress(typed()))
  const [status, setStatus] = createSignal<boolean>()

  async function preview(url: string, signal: AbortSignal) {
    await sleep(TYPING_PAUSE_MS, signal)
    if (signal.aborted) return
    const answered = await isServerAt(url, fetch)
    if (!signal.aborted) setStatus(answered)
  }

  createEffect(() => {
    const url = address()
    const request = new AbortController()
    onCleanup(() => request.abort())
    setStatus(undefined)
    if (url) void preview(url, request.signal)
  })
  return status
}

/** A server that asks for a password also counts as an answer. */
async function isServerAt(url: string, fetch: Fetch) {
  // "omit" also keeps the browser from showing its own password dialog.
  const fetchAnonymously: Fetch = (request) => fetch(new Request(request, { credentials: "omit" }))
  const { healthy, isRefused } = await checkServerHealth({ url }, fetchAnonymously, PREVIEW_TIMEOUT_MS)
  return healthy || isRefused === true
}
