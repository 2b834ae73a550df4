// The choices that go with a prompt: assistant, model and thinking effort.

import { type JSX, Show } from "solid-js"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { ChoiceButton, Hint, PromptInputSelect } from "#renderer/prompt/editor/view/controls.tsx"
import { ModelSelectorPopover } from "#renderer/prompt/model/model-popover.tsx"
import { agentName, agentNote } from "#renderer/state/model/agent-name.ts"

interface Controlled {
  controller: PromptController
}

/** Represents "no variant" in the list of variants. */
const DEFAULT_VARIANT = "default"

export function AgentControl(props: Controlled) {
  const command = useCommand()
  const { t } = useLanguage()
  const agents = () => props.controller.agents
  // Shown while loading too, or the controls behind it would move.
  return (
    <Show when={agents().loading || agents().visible}>
      <PromptInputSelect
        action="prompt-agent"
        title={t("ui.promptInput.chooseAgent")}
        keybind={command.keybindParts("agent.cycle")}
        options={agents().options}
        labelOf={(name) => agentName(name, t)}
        noteOf={(name) => agentNote(name, t) ?? agents().available.find((agent) => agent.name === name)?.description}
        current={agents().current || "build"}
        disabled={agents().loading}
        onSelect={agents().select}
        onClose={props.controller.restoreFocus}
      />
    </Show>
  )
}

export function PromptInputModelControl(props: Controlled) {
  const command = useCommand()
  const { t } = useLanguage()
  const model = () => props.controller.model
  const preview = () => (model().loading ? model().preview : undefined)
  const providerID = () => model().selection.current()?.provider.id ?? preview()?.providerID
  const name = () => model().selection.current()?.name ?? preview()?.name ?? t("dialog.model.select.title")

  const Trigger = (trigger: JSX.ButtonHTMLAttributes<HTMLButtonElement>) => (
    <ChoiceButton
      {...trigger}
      data-action="prompt-model"
      data-control-type="popover"
      disabled={model().loading}
      aria-busy={model().loading}
      text={name()}
    >
      <Show when={providerID()}>{(id) => <ProviderIcon id={id()} size="small" />}</Show>
    </ChoiceButton>
  )

  return (
    <Hint title={t("command.model.choose")} keybind={command.keybindParts("model.choose")}>
      <ModelSelectorPopover model={model().selection} trigger={Trigger} onClose={props.controller.restoreFocus} />
    </Hint>
  )
}

export function VariantControl(props: Controlled) {
  const command = useCommand()
  const { t } = useLanguage()
  const variant = () => props.controller.model.selection.variant
  const levels = [DEFAULT_VARIANT, "none", "minimal", "low", "medium", "high", "xhigh", "max"] as const
  function labelOf(name: string) {
    const level = levels.find((level) => level === name)
    return level ? t(`prompt.variant.${level}`) : name
  }
  return (
    <Show when={!props.controller.model.loading && variant().list().length > 0}>
      <PromptInputSelect
        action="prompt-model-variant"
        title={t("ui.promptInput.chooseVariant")}
        keybind={command.keybindParts("model.variant.cycle")}
        options={[...new Set([DEFAULT_VARIANT, ...variant().list()])]}
        labelOf={labelOf}
        current={variant().current() ?? DEFAULT_VARIANT}
        currentIcon={<Icon name="brain" size="small" />}
        onSelect={(name) => variant().set(name === DEFAULT_VARIANT ? undefined : name)}
        onClose={props.controller.restoreFocus}
      />
    </Show>
  )
}
