/*
 * Registers keyboard and slash commands for choosing a model, cycling its variant and switching
 * agents. Each entry joins translated texts with an action on the chosen model or the local agent
 * state.
 */
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useModelDialogs } from "#renderer/prompt/model/dialogs.tsx"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"

/** Registers the commands of a page with a message box. `model` defaults to the session's own choice. */
export function useComposerCommands(input: { model?: ModelSelection | undefined } = {}) {
  const command = useCommand()
  const local = useLocal()
  const dialogs = useModelDialogs()
  const { t } = useLanguage()
  const model = input.model ?? local.model

  // The editor and caret are noted before the dialog opens, because the callback runs later, when
  // focus may have moved. It then waits for the next frame before it restores them.
  function chooseModel() {
    const editor = activeEditor()
    const caret = activeEditor()?.caret()
    return dialogs.select(model, () => requestAnimationFrame(() => focusEditor(editor, caret)))
  }

  // The id alone determines the texts: "model.choose" falls under the model category, and
  // "agent.cycle" under the agent one.
  const infoOf = (id: "model.choose" | "model.variant.cycle" | "agent.cycle" | "agent.cycle.reverse") => ({
    id,
    title: t(`command.${id}`),
    description: t(`command.${id}.description`),
    category: t(id.startsWith("model") ? "command.category.model" : "command.category.agent")
  })

  // The list is built in a callback, so the titles and the agent's visibility are read whenever it
  // runs. Without a visible agent, only the two agent commands are disabled.
  command.register("composer", () => {
    const disabled = !local.agent.visible()
    return [
      { ...infoOf("model.choose"), keybind: "mod+'", slash: "model", onSelect: chooseModel },
      { ...infoOf("model.variant.cycle"), keybind: "shift+mod+d", onSelect: model.variant.cycle },
      { ...infoOf("agent.cycle"), keybind: "mod+.", slash: "agent", disabled, onSelect: () => local.agent.move(1) },
      { ...infoOf("agent.cycle.reverse"), keybind: "shift+mod+.", disabled, onSelect: () => local.agent.move(-1) }
    ]
  })
}
