/*
 * Saves a prompt that is about to be lost as the newest entry of the normal history and tells the
 * user so with a toast.
 */
import type { Translator } from "#renderer/kit/language/texts.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptHistoryComment } from "#renderer/prompt/history/entries.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import type { Prompt } from "#renderer/prompt/state/parts.ts"

/** What was typed and never sent exists nowhere else: the arrow key brings it back. */
export function useKeepTyped() {
  const [history, { t }] = [createPersistedPromptInputHistory(), useLanguage()]
  return (prompt: Prompt, comments: readonly PromptHistoryComment[] = []) => {
    // The entry has no `typedIn`, so deleting a conversation doesn't remove it. The toast doesn't
    // wait for the write to finish.
    void history.add({ prompt, comments }, "normal")
    tellTypedKept(t)
  }
}

export const tellTypedKept = (t: Translator["t"]) =>
  showToast({ title: t("prompt.toast.typedKept.title"), description: t("prompt.toast.typedKept.description") })
