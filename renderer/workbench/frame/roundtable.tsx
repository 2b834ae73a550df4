// The status line and the input field that are shown while a roundtable is running. Text that wasn't sent keeps the
// field open after the end.

import { Button } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { sendRequest } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import "./roundtable.css"

const MAX_LENGTH = 2000

/**
 * Sending comes first, then the latest status, which may be the error of a failed interjection.
 * The general text is used only while that status is empty.
 */
export function RoundtableStatus() {
  const { state } = useShell()
  const { t } = useLanguage()
  return (
    <p data-component="roundtable-status">
      {state.scholarSending
        ? t("quorvel.roundtable.sendingLine")
        : state.scholarInterjectionStatus || t("quorvel.roundtable.running")}
    </p>
  )
}

export function RoundtableForm() {
  const { state, setState } = useShell()
  const { t } = useLanguage()
  // Shared by the button and the submit handler. Text of spaces alone counts as empty, but other
  // text is sent with its spaces.
  const canSend = () => state.scholarRunning && !state.scholarSending && state.scholarInterjection.trim() !== ""

  async function interject(event: SubmitEvent) {
    event.preventDefault()
    if (!canSend()) return
    // Read before the wait, since the user can switch conversations until the answer arrives.
    const { conversationID, scholarInterjection: text } = state
    const handled = sendRequest("quorvel:scholar-interject", { text })
    // Without a handler nothing changes, and the text stays in the field.
    if (!handled) return
    // Both results become a change of the state, so a rejection never leaves this function.
    // Success empties the field, while a failure sets only the status and keeps the text for
    // another attempt.
    const outcome = await Promise.resolve(handled).then(
      () => ({ scholarInterjection: "" }),
      (error) => ({
        scholarInterjectionStatus: error instanceof Error ? error.message : t("quorvel.roundtable.failed")
      })
    )
    // Another conversation has its own text in this field.
    if (state.conversationID === conversationID) setState(outcome)
  }

  return (
    <form data-component="roundtable-form" onSubmit={interject}>
      <TextInput
        appearance="large"
        aria-label={t("quorvel.roundtable.label")}
        placeholder={t("quorvel.roundtable.placeholder")}
        maxLength={MAX_LENGTH}
        value={state.scholarInterjection}
        disabled={state.scholarSending}
        onInput={(event) => setState({ scholarInterjection: event.currentTarget.value })}
      />
      <Button type="submit" size="small" disabled={!canSend()}>
        {t(state.scholarSending ? "quorvel.roundtable.sending" : "quorvel.roundtable.send")}
      </Button>
      <p role="status">{state.scholarRunning ? state.scholarInterjectionStatus : t("quorvel.roundtable.ended")}</p>
    </form>
  )
}
