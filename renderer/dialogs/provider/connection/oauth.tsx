// The steps of a sign-in: the provider's questions, then a code to enter or a wait.

import { createSignal, Show, untrack } from "solid-js"
import type { ProviderAuthPrompt } from "#common/records/provider-auth.ts"
import type { IntegrationAttempt } from "#common/records/v2/provider.ts"
import { Choices } from "#renderer/dialogs/provider/connection/choices.tsx"
import {
  type Answers,
  confirmationCode,
  formatProviderAuthError,
  nextPrompt
} from "#renderer/dialogs/provider/connection/rules.ts"
import { exactFieldProps, ProviderForm } from "#renderer/dialogs/provider/form.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { ExternalLink } from "#renderer/kit/control/external-link.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * Renders the parts of a sign-in that need the user. The prompts are asked one after another, and
 * their collected answers are submitted together. After that the user follows a link and either
 * enters the code received there or compares a confirmation code while the controller waits. The
 * components keep only what is being typed; the attempt itself comes in through their props.
 */
interface Attempt {
  authorization: IntegrationAttempt
  /** Name of the provider. */
  name: string
}

export function ProviderOAuthPrompts(props: {
  prompts: readonly ProviderAuthPrompt[]
  submit: (answers: Answers) => void
}) {
  // A plain object, not a signal: nothing renders from it, and nextPrompt reads it afresh after
  // each answer.
  const answers: Answers = {}
  // Prompts whose condition doesn't hold are skipped from the start. At -1 nothing would be shown,
  // but the controller enters this step only if some prompt applies.
  const [position, setPosition] = createSignal(untrack(() => nextPrompt(props.prompts, answers, 0)))

  // Stores the answer before searching, since the conditions of later prompts may depend on it. If
  // prompt 1 requires "a" from prompt 0, the answer "b" skips it and the search goes on with
  // prompt 2; when none is left, the result is -1 and the answers are submitted.
  function answer(key: string, value: string) {
    answers[key] = value
    const next = nextPrompt(props.prompts, answers, position() + 1)
    if (next < 0) props.submit(answers)
    else setPosition(next)
  }

  // Keyed, so that two text prompts in a row don't share a field and its typed value.
  return (
    <Show when={props.prompts[position()]} keyed>
      {(prompt) =>
        prompt.type === "select" ? (
          <Choices
            question={prompt.message}
            options={prompt.options}
            onChoose={({ value }) => answer(prompt.key, value)}
          />
        ) : (
          <TextPrompt
            label={prompt.message}
            placeholder={prompt.placeholder ?? ""}
            onAnswer={(value) => answer(prompt.key, value)}
          />
        )
      }
    </Show>
  )
}

export function ProviderOAuthCodeForm(
  props: Attempt & { methodLabel: string; complete: (code: string) => Promise<void> }
) {
  const { t } = useLanguage()
  const [code, setCode] = createSignal("")
  const [error, setError] = createSignal<string>()
  const [busy, setBusy] = createSignal(false)

  async function submit() {
    // An entered code is sent once, even if the form is submitted again while the request runs.
    if (busy()) return
    if (!code().trim()) return setError(t("provider.connect.oauth.code.required"))
    setError()
    setBusy(true)
    // A rejection ends here as an error at the field, so the user can correct the code without
    // starting a new sign-in. The last argument is the text for a refusal that brings no text of
    // its own.
    await props
      .complete(code())
      .catch((failure) => setError(formatProviderAuthError(failure, t, t("provider.connect.oauth.code.invalid"))))
    setBusy(false)
  }

  return (
    <ProviderForm onSubmit={submit} actions={<ContinueButton disabled={busy()} />}>
      <SignInLink {...props} />
      <TextField
        {...exactFieldProps(error())}
        autofocus
        name="code"
        label={t("provider.connect.oauth.code.label", { method: props.methodLabel })}
        placeholder={t("provider.connect.oauth.code.placeholder")}
        value={code()}
        onChange={setCode}
      />
    </ProviderForm>
  )
}

/**
 * Has no action of its own, as the controller's polling ends this step. From instructions like
 * "Enter code: AB-12" only "AB-12" is shown, the part after the last colon.
 */
export function ProviderOAuthStatus(props: Attempt) {
  const { t } = useLanguage()
  return (
    <div data-slot="provider-fields">
      <SignInLink {...props} />
      <TextField
        readOnly
        copyable
        style={{ font: "var(--font-code)" }}
        label={t("provider.connect.oauth.auto.confirmationCode")}
        value={confirmationCode(props.authorization.instructions)}
      />
      <LoadingStatus>{t("provider.connect.status.waiting")}</LoadingStatus>
    </div>
  )
}

/**
 * An answer of nothing but spaces is not accepted, neither by the button nor by the submit
 * handler; any other is passed on as typed.
 */
function TextPrompt(props: { label: string; placeholder: string; onAnswer: (value: string) => void }) {
  const [value, setValue] = createSignal("")
  return (
    <ProviderForm
      onSubmit={() => value().trim() && props.onAnswer(value())}
      actions={<ContinueButton disabled={!value().trim()} />}
    >
      <TextField autofocus label={props.label} placeholder={props.placeholder} value={value()} onChange={setValue} />
    </ProviderForm>
  )
}

function SignInLink(props: Attempt) {
  const { t } = useLanguage()
  // The mode selects the wording: "code" leads to the texts under
  // provider.connect.oauth.code.visit. The const assertion keeps the literal type, from which the
  // full text keys are built.
  const textKey = () => `provider.connect.oauth.${props.authorization.mode}.visit` as const
  return (
    <p>
      {t(`${textKey()}.prefix`)}
      <ExternalLink href={props.authorization.url}>{t(`${textKey()}.link`)}</ExternalLink>
      {t(`${textKey()}.suffix`, { provider: props.name })}
    </p>
  )
}

function ContinueButton(props: { disabled: boolean }) {
  const { t } = useLanguage()
  return (
    <Button type="submit" variant="contrast" disabled={props.disabled}>
      {t("common.continue")}
    </Button>
  )
}
