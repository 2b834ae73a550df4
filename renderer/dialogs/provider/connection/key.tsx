// The form for the key of a provider in the catalog. If possible, the key is checked before it is stored.

import { onCleanup } from "solid-js"
import {
  type ConnectableProvider,
  formatProviderAuthError,
  keyCheckAddress,
  presetWithKeys
} from "#renderer/dialogs/provider/connection/rules.ts"
import {
  describeFailure,
  discoverModels,
  type Problem,
  rejectsCredentials
} from "#renderer/dialogs/provider/discover.ts"
import { exactFieldProps, KeyNote, ProviderForm } from "#renderer/dialogs/provider/form.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Asks for a key, tests it against the provider's list of models where an address for that is
 * known, and then stores it through the connect function of its caller. The component only
 * renders; createKeyForm holds the state and the order of checking and storing. A refused key
 * stops the process, while an unclear result lets the user submit the same key a second time
 * without a check.
 */
interface KeyFormProps {
  provider: ConnectableProvider
  connect: (key: string) => Promise<void>
}

interface KeyFormState {
  key: string
  /**
   * True from the start of the check to the end of storing; it locks the field and the button.
   */
  busy: boolean
  /** An error in the key itself. */
  error?: string | undefined
  /**
   * Concerns the request and not the key, so it is shown for the whole form instead of at the
   * field.
   */
  problem?: Problem | undefined
  /** The provider could not tell whether the key is right, and the user was informed. */
  unchecked: boolean
}

export function ProviderApiKeyForm(props: KeyFormProps) {
  const { t } = useLanguage()
  const { state, setKey, submit } = createKeyForm(props)
  // Busy comes first: after an unclear check the button offers "anyway", and while that second
  // attempt runs it shows "connecting".
  const action = () => (state.busy ? "connecting" : state.unchecked ? "anyway" : "submit")
  return (
    <ProviderForm
      onSubmit={submit}
      problem={state.problem}
      actions={
        <Button type="submit" variant="contrast" disabled={state.busy}>
          {t(`provider.connect.apiKey.${action()}`)}
        </Button>
      }
    >
      <p>{t("provider.connect.apiKey.description", { provider: props.provider.name })}</p>
      <TextField
        {...exactFieldProps(state.error)}
        autofocus
        name="apiKey"
        type="password"
        label={t("provider.connect.method.apiKey")}
        placeholder={t("provider.connect.apiKey.placeholder")}
        description={<KeyNote preset={presetWithKeys(props.provider)} fallback={t("provider.connect.apiKey.note")} />}
        value={state.key}
        readOnly={state.busy}
        onChange={setKey}
      />
    </ProviderForm>
  )
}

function createKeyForm(props: KeyFormProps) {
  const sdk = useServerSDK()
  const { t } = useLanguage()
  const [state, update] = createState<KeyFormState>({ key: "", busy: false, unchecked: false })
  const set = (change: Partial<KeyFormState>) => update((draft) => Object.assign(draft, change))
  const requests = new AbortController()
  // Closing the form cancels a running check, and submit then doesn't store the key.
  onCleanup(() => requests.abort())

  async function submit() {
    const key = state.key.trim()
    if (state.busy) return
    if (!key) return set({ error: t("provider.connect.apiKey.required") })
    // Accepts only the characters from space to tilde. A key with a typographic dash or an
    // invisible character from copying is refused before any request.
    if (/[^ -~]/.test(key)) return set({ error: t("provider.connect.apiKey.characters") })
    set({ busy: true, error: undefined, problem: undefined })
    try {
      // With unchecked set, the check is skipped. The signal is read after the check, since the
      // form may have been closed while it ran.
      if ((state.unchecked || (await passesCheck(key))) && !requests.signal.aborted) await props.connect(key)
    } catch (error) {
      console.warn("Could not store the key", error)
      set({ problem: { text: t("provider.connect.status.failed", { error: formatProviderAuthError(error, t) }) } })
    }
    // Reached after a failed check and a failed request too, so the form can be used again.
    set({ busy: false })
  }

  async function passesCheck(apiKey: string) {
    const baseURL = keyCheckAddress(props.provider)
    // Without an address to ask, the key counts as passed and is stored unchecked.
    if (!baseURL) return true
    const input = { baseURL, apiKey, headers: {} }
    const result = await discoverModels(sdk(), input, requests.signal)
    if (!("error" in result)) return true
    const text = describeFailure(result, input, t)
    // After a refusal unchecked stays false, so submitting again repeats the check. After any
    // other failure, such as an unreachable service, the next submit stores the key.
    if (rejectsCredentials(result, input)) set({ error: text })
    else set({ unchecked: true, problem: { text, hint: t("provider.connect.apiKey.unchecked") } })
    return false
  }

  return {
    state,
    submit,
    // Any edit also withdraws the permission to skip the check, which was given for the previous
    // key.
    setKey: (key: string) => set({ key, error: undefined, problem: undefined, unchecked: false })
  }
}
