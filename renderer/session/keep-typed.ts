import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/store.ts"
import type { Prompt } from "#renderer/prompt/state/parts.ts"

/** What was typed and never sent exists nowhere else: the arrow key brings it back. */
export function useKeepTyped() {
  const [history, { t }] = [createPersistedPromptInputHistory(), useLanguage()]
  return (prompt: Prompt) => {
    void history.add({ prompt, comments: [] }, "normal")
    showToast({ title: t("session.revert.typedKept.title"), description: t("session.revert.typedKept.description") })
  }
}
