// Components that the forms of the connect dialog share.

import { createEffect, type JSX, type ParentProps, Show } from "solid-js"
import type { Problem } from "#renderer/dialogs/provider/discover.ts"
import type { Preset } from "#renderer/dialogs/provider/presets.ts"
import { ExternalLink } from "#renderer/kit/control/external-link.tsx"
import { DialogFooter } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Card, CardDescription, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./form.css"

interface FormProps extends ParentProps {
  onSubmit: () => void
  /** Shown above the buttons, where it is never scrolled out of view. */
  problem?: Problem | undefined
  /** Warns of what submitting does, in the same place. */
  warning?: JSX.Element
  actions: JSX.Element
}

export function ProviderForm(props: FormProps) {
  let fields!: HTMLDivElement
  function submit(event: SubmitEvent) {
    event.preventDefault()
    props.onSubmit()
    fields.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
  }
  // The dialog focuses a field only when it opens, and this form may replace another one later.
  createEffect(() => fields.querySelector<HTMLElement>("[autofocus]")?.focus({ preventScroll: true }))
  return (
    <form
      data-component="provider-form"
      novalidate
      onSubmit={submit}
      onKeyDown={(event) => event.key === "Enter" && isComposing(event) && event.preventDefault()}
    >
      <div ref={fields} data-slot="provider-fields">
        {props.children}
      </div>
      <Show when={props.problem}>{(problem) => <ProblemCard problem={problem()} />}</Show>
      {props.warning}
      <DialogFooter>{props.actions}</DialogFooter>
    </form>
  )
}

export const ProblemCard = (props: { problem: Problem }) => (
  <Card variant="error" role="alert">
    <CardTitle>
      <Icon name="circle-ban-sign" />
      {props.problem.text}
    </CardTitle>
    <Show when={props.problem.hint}>{(hint) => <CardDescription>{hint()}</CardDescription>}</Show>
  </Card>
)

export function KeyNote(props: { preset: Preset | undefined; fallback: string }) {
  const { t } = useLanguage()
  return (
    <Show when={props.preset?.keysURL} fallback={props.fallback}>
      {(href) => (
        <ExternalLink href={href()}>
          {t("provider.connect.apiKey.get", { provider: props.preset?.name ?? "" })}
        </ExternalLink>
      )}
    </Show>
  )
}

/** Returns the props of a field for an id, an address or a key, with its error. */
export const exactFieldProps = (error: string | undefined) =>
  ({ autocomplete: "off", spellcheck: false, validationState: error ? "invalid" : "valid", error }) as const
