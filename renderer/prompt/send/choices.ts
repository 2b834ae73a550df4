import type { Accessor } from "solid-js"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useModelDialogs } from "#renderer/prompt/model/dialogs.tsx"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { promptText } from "#renderer/prompt/state/parts.ts"
import { slashWord } from "#renderer/prompt/state/slash.ts"
import { toModelKey } from "#renderer/state/model/key.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type PromptContent = Pick<OutgoingPrompt, "prompt" | "context" | "mode">

/** The agent and the model to which a prompt is sent. */
export function useChoices(selection: Accessor<ModelSelection>) {
  const local = useLocal()
  const sync = useSync()
  const dialogs = useModelDialogs()
  const { t } = useLanguage()

  function current() {
    const model = selection().current()
    return { agent: local.agent.current()?.name, model: model && toModelKey(model) }
  }

  /** Returns undefined if the agent or the model is missing. The user then sees a dialog or a message that helps. */
  function complete(content: PromptContent): OutgoingPrompt | undefined {
    const { agent, model } = current()
    if (agent && model)
      return { ...content, agent, model, variant: selection().variant.current(), command: commandOf(content) }
    if (!model && sync().data.provider_ready) void dialogs.select(selection())
    else {
      const notice = showToast(t("prompt.toast.notReady"))
      // A failure has a notice of its own.
      void sync()
        .retry()
        .then((isLoaded) => isLoaded || dismissToast(notice))
    }
    return undefined
  }

  /** Text that starts with a slash, but with no known command, is an ordinary prompt, such as a path. */
  function commandOf({ prompt, mode }: PromptContent) {
    const name = mode === "normal" && slashWord(promptText(prompt).trimStart())
    return sync().data.command.find((command) => command.name === name)?.name
  }

  return { current, complete }
}
