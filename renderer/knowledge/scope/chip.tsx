// The button beside the message box that shows which knowledge bases the agent may search, and opens the menu for it.

import { type JSX, Show } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { KnowledgeScopeMenu } from "#renderer/knowledge/scope/scope-menu.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ChoiceButton } from "#renderer/prompt/editor/view/controls.tsx"

export function KnowledgeScopeChip(props: { scope: KnowledgeScope; onOpen: () => void }) {
  const { t, plural } = useLanguage()
  const selection = () => props.scope.state.selection
  const files = () => plural("quorvel.knowledge.chipFiles", selection().documents.length)
  const isInScope = () => (!selection().auto && selection().collections.length > 0) || selection().documents.length > 0

  function value() {
    const { auto, collections, documents } = selection()
    if (auto) return t("quorvel.knowledge.chipAuto")
    const name = collections.length === 1 && props.scope.name(collections[0]!)
    if (name) return name
    if (collections.length > 0) return plural("quorvel.knowledge.chipMany", collections.length)
    return documents.length > 0 ? files() : t("quorvel.knowledge.chipNone")
  }
  const label = () => t("quorvel.knowledge.chip", { value: value() })
  const description = () => (selection().documents.length > 0 ? `${label()}, ${files()}` : label())

  const Trigger = (trigger: JSX.ButtonHTMLAttributes<HTMLButtonElement>) => (
    <ChoiceButton
      {...trigger}
      data-action="prompt-knowledge"
      data-in-scope={flag(isInScope())}
      title={`${description()}\n${t("quorvel.knowledge.chipTitle")}`}
      aria-label={description()}
      text={label()}
    >
      <Icon name={isInScope() ? "check" : "library"} size="small" />
    </ChoiceButton>
  )

  /** The panel explains why a library of a newer version can't be opened. Without a way to it, the library would seem lost. */
  const hasLibrary = () => props.scope.state.library || props.scope.state.error === "newer-data"

  return (
    <Show when={props.scope.available() && hasLibrary()}>
      <KnowledgeScopeMenu scope={props.scope} composer={{ trigger: Trigger, openPanel: () => props.onOpen() }} />
    </Show>
  )
}
