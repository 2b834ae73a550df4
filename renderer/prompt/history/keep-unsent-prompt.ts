/*
 * Saves an unsent prompt in the normal history, marked with the draft or conversation it was typed
 * in, and shows a toast about it.
 */
import { useParams } from "@solidjs/router"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptHistoryComment } from "#renderer/prompt/history/entries.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import type { Prompt } from "#renderer/prompt/state/parts.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"

/** Returns a function that adds unsent text to the history, from which the arrow keys recall it. */
export function useKeepUnsentPrompt() {
  const history = createPersistedPromptInputHistory()
  const params = useParams<{ id?: string }>()
  const draftID = useDraftID()
  const { t } = useLanguage()
  return (prompt: Prompt, comments: readonly PromptHistoryComment[] = []) => {
    // The draft's ID takes precedence over the route's, and both are read at the time of the call.
    // `moveToSession` and `forget` look for this value; if neither ID exists, the entry belongs to
    // no conversation and outlives them.
    void history.add({ prompt, comments, typedIn: draftID() ?? params.id }, "normal")
    showTextKeptToast(t)
  }
}

export const showTextKeptToast = (t: Translator["t"]) =>
  showToast({ title: t("prompt.toast.typedKept.title"), description: t("prompt.toast.typedKept.description") })
