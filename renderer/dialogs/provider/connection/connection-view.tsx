/*
 * Shows the current step of a connection and passes the user's input back to it. The state lives
 * in the controller from createConnection; this component only maps each step to a form, a list or
 * a status, and the forms call the controller's functions, which lead to the next step. To the
 * surrounding dialog it reports a title and a handler for going back.
 */
import { createComputed, type JSX, Show, untrack } from "solid-js"
import { Choices } from "#renderer/dialogs/provider/connection/choices.tsx"
import { createConnection, type Step } from "#renderer/dialogs/provider/connection/connection-controller.ts"
import { ProviderApiKeyForm } from "#renderer/dialogs/provider/connection/key.tsx"
import {
  ProviderOAuthCodeForm,
  ProviderOAuthPrompts,
  ProviderOAuthStatus
} from "#renderer/dialogs/provider/connection/oauth.tsx"
import { type ConnectableProvider, splitMethodLabel } from "#renderer/dialogs/provider/connection/rules.ts"
import { ProblemCard, ProviderForm } from "#renderer/dialogs/provider/form.tsx"
import { RestartWarning } from "#renderer/dialogs/provider/restart-warning.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { SignInMethod } from "#renderer/sync/server/api/api.ts"

export function ProviderConnection(props: {
  provider: ConnectableProvider
  directory: string | undefined
  setBack: (handler: () => boolean) => void
  onTitle: (title: string) => void
}) {
  const { t } = useLanguage()
  const connection = createConnection(props)
  const provider = () => props.provider.name
  /** False for a key for one folder, which is restarted only while nothing runs in it. */
  const stopsAnswers = () => !props.directory || "method" in connection.step()
  // Registered during setup, so the dialog's back button can ask this view first and leaves the
  // provider only when the handler returns false.
  untrack(() => props.setBack(connection.back))

  // Runs at once while the component is created, and so replaces the title that the dialog set
  // just before, then again at each change of step.
  createComputed(() => {
    const step = connection.step()
    // Steps carry a method only after one with a sign-in was chosen, so the list and the key form
    // show the general title.
    const isSubscription = props.provider.id === "anthropic" && "method" in step && /max/i.test(step.method.label)
    props.onTitle(
      isSubscription
        ? t("provider.connect.title.anthropicProMax")
        : t("provider.connect.title", { provider: provider() })
    )
  })

  // The method stays in the option, so that the choice leads back to it. "ChatGPT Plus (browser)"
  // becomes the label "ChatGPT Plus" with the text for "browser" as its hint; without such an
  // ending there is no hint.
  function describe(method: SignInMethod) {
    if (method.type === "key") return { method, label: t("provider.connect.method.apiKey") }
    const { label, hint } = splitMethodLabel(method.label)
    return { method, label, hint: hint && t(`provider.connect.method.${hint}`) }
  }

  function renderStep(step: Step): JSX.Element {
    switch (step.name) {
      case "pending":
        return <DelayedLoadingStatus>{t("provider.connect.status.inProgress")}</DelayedLoadingStatus>
      case "methods":
        return (
          <Choices
            question={t("provider.connect.selectMethod", { provider: provider() })}
            options={connection.methods().map(describe)}
            onChoose={({ method }) => connection.choose(method)}
          />
        )
      case "key":
        return <ProviderApiKeyForm provider={props.provider} connect={connection.connectKey} />
      case "prompt":
        return (
          <ProviderOAuthPrompts
            prompts={step.method.prompts ?? []}
            submit={(answers) => void connection.signIn(step.method, answers)}
          />
        )
      // The attempt's id goes along with the code, as the server needs it to match the code to
      // this sign-in.
      case "code":
        return (
          <ProviderOAuthCodeForm
            authorization={step.authorization}
            name={provider()}
            methodLabel={step.method.label}
            complete={(code) => connection.completeWithCode(step.authorization.attemptID, code)}
          />
        )
      // Nothing to submit here: the controller is polling meanwhile and changes the step itself if
      // the attempt fails.
      case "auto":
        return <ProviderOAuthStatus authorization={step.authorization} name={provider()} />
      case "error":
        // A form, so that its submit button runs the retry that belongs to the failed request.
        return (
          <ProviderForm onSubmit={step.retry} actions={<Button type="submit">{t("common.retry")}</Button>}>
            <ProblemCard problem={{ text: t("provider.connect.status.failed", { error: step.text }) }} />
          </ProviderForm>
        )
    }
  }

  // Keyed by the step object, not its name: every change builds a new view, so a form starts empty
  // even if the same step comes again.
  return (
    <>
      <Show when={stopsAnswers()}>
        <RestartWarning />
      </Show>
      <Show when={connection.step()} keyed>
        {(step) => renderStep(step)}
      </Show>
    </>
  )
}
