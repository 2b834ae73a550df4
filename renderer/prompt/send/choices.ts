import type { Accessor } from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useModelDialogs } from "#renderer/prompt/model/dialogs.tsx"
import type { OutgoingPrompt } from "#renderer/prompt/send/post.ts"
import { promptText } from "#renderer/prompt/state/parts.ts"
import { keyOfModel } from "#renderer/state/model/key.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type Written = Pick<OutgoingPrompt, "prompt" | "context" | "mode">

/** The agent and the model that a prompt goes to. */
export function useChoices(selection: Accessor<ModelSelection>) {
  const [local, sync, dialogs, { t }] = [useLocal(), useSync(), useModelDialogs(), useLanguage()]

  function current() {
    const model = selection().current()
    return { agent: local.agent.current()?.name, model: model && keyOfModel(model) }
  }

  /** Nothing when there is nobody to send to, and the user has been shown the way on. */
  function complete(written: Written): OutgoingPrompt | undefined {
    const { agent, model } = current()
    if (agent && model)
      return { ...written, agent, model, variant: selection().variant.current(), command: commandOf(written) }
    if (!model && sync().data.provider_ready) void dialogs.select(selection())
    else {
      showToast(t("prompt.toast.notReady"))
      sync().retry()
    }
    return undefined
  }

  /** A text that begins with a slash and no known command, such as a path, is an ordinary prompt. */
  function commandOf({ prompt, mode }: Written) {
    const name = mode === "normal" && /^\s*\/(\S+)/.exec(promptText(prompt))?.[1]
    return sync().data.command.find((command) => command.name === name)?.name
  }

  return { current, complete }
}
