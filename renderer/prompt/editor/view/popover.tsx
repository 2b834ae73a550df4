// The "@" and "/" lists. The focus stays in the editor, or in the list's own search field.

import { type Component, createEffect, For, Match, onMount, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { optionID } from "#renderer/kit/list/option-id.ts"
import { flag } from "#renderer/kit/part.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptInputSuggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import "./popover.css"

/**
 * Given only for a list that has its own search field. Without it the query is typed in the
 * editor.
 */
interface Search {
  onValueChange: (value: string) => void
  onKeyDown: (event: KeyboardEvent) => void
}

/**
 * Draws the list and reports what the user does, but keeps no state: the highlighted row and the
 * query belong to the caller. The row's content is a component from outside, and this one adds the
 * option role, highlighting and mouse handling.
 */
export function PromptInputPopover(props: {
  id: string
  items: readonly PromptInputSuggestion[]
  row: Component<{ item: PromptInputSuggestion }>
  /**
   * Undefined while no row is highlighted. It is compared with the items' own ids, not with the
   * ids of the elements.
   */
  activeID: string | undefined
  /** Shown below the rows, or instead of them. */
  note: string | undefined
  search: Search | undefined
  onActiveChange: (item: PromptInputSuggestion) => void
  onSelect: (item: PromptInputSuggestion) => void
}) {
  const { t } = useLanguage()
  // The rows build their element ids with the same function, so this id finds the highlighted row
  // both for the lookup below and for aria-activedescendant.
  const activeOption = () => optionID(props.id, props.activeID)
  // Keeps the highlighted row in view when it is moved by keyboard. "nearest" does not scroll at
  // all if the row is already visible, and without a highlighted row nothing is found.
  createEffect(() => document.getElementById(activeOption() ?? "")?.scrollIntoView({ block: "nearest" }))

  // Preventing the default of a mouse press keeps the focus where it is, since losing it could
  // close the list before the click arrives. The search field is excepted, as it needs the press
  // to place the caret. Its input events are ignored during composition, and the finished text is
  // reported when the composition ends.
  return (
    <div
      data-component="prompt-suggestions"
      onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
    >
      <Show when={props.search}>
        <input
          ref={(field) => onMount(() => field.focus())}
          role="combobox"
          aria-expanded="true"
          aria-controls={props.id}
          aria-activedescendant={activeOption()}
          aria-label={t("ui.promptInput.commands")}
          placeholder="/"
          spellcheck={false}
          onInput={(event) => event.isComposing || props.search?.onValueChange(event.target.value)}
          onCompositionEnd={(event) => props.search?.onValueChange(event.currentTarget.value)}
          on:keydown={(event) => props.search?.onKeyDown(event)}
        />
      </Show>
      <div id={props.id} role="listbox" tabIndex={-1} aria-label={t("ui.promptInput.suggestions")}>
        <For each={props.items}>
          {(item) => (
            <div
              id={optionID(props.id, item.id)}
              role="option"
              aria-selected={item.id === props.activeID}
              data-suggestion-id={item.id}
              data-highlighted={flag(item.id === props.activeID)}
              // The browser also reports a move when rows scroll under a resting pointer.
              onMouseMove={(event) => (event.movementX || event.movementY) && props.onActiveChange(item)}
              onClick={() => props.onSelect(item)}
            >
              <Dynamic component={props.row} item={item} />
            </div>
          )}
        </For>
      </div>
      <Show when={props.note}>
        <p data-slot="note">{props.note}</p>
      </Show>
    </div>
  )
}

/**
 * A file's path is split so that its name comes first: "src/app/main.ts" shows "main.ts" as the
 * label and its directory as the description. Other kinds show both texts unchanged. A keybind of
 * "Ctrl" and "K" reads "Ctrl+K".
 */
export const SuggestionRow = (props: { item: PromptInputSuggestion }) => (
  <>
    <PromptInputSuggestionIcon item={props.item} />
    <span data-slot="label">{props.item.kind === "file" ? getFilename(props.item.label) : props.item.label}</span>
    <span data-slot="description">
      {props.item.kind === "file" ? getDirectory(props.item.label) : props.item.description}
    </span>
    <span data-slot="keybind">{props.item.keybind?.join("+")}</span>
  </>
)

/**
 * A command matches neither case and so has no icon.
 */
export function PromptInputSuggestionIcon(props: { item: PromptInputSuggestion }) {
  // The label stands in for items that carry no separate path.
  const path = () => props.item.path ?? props.item.label
  // A reference counts as a folder whatever its path. Otherwise a final slash of either kind
  // decides: "docs/" and "docs\" are folders, "docs/a.md" is a file.
  const isFolder = () => props.item.kind === "reference" || /[/\\]$/.test(path())
  // Switch takes the first case that matches, so the second one has to exclude only commands, not
  // agents.
  return (
    <Switch>
      <Match when={props.item.kind === "agent"}>
        <Icon name="brain" />
      </Match>
      <Match when={props.item.kind !== "command"}>
        <FileIcon node={{ path: path(), type: isFolder() ? "directory" : "file" }} />
      </Match>
    </Switch>
  )
}
