// The parts around the editor that both designs share. It shows the suggestions, and returns the focus to the editor.

import { type Component, type ComponentProps, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeSuggestionID } from "#renderer/prompt/editor/machine.ts"
import type { PromptInputSuggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { PromptInputPopover } from "#renderer/prompt/editor/view/popover.tsx"
import "./prompt-frame.css"

interface ListProps {
  controller: PromptController
  /** Renders the content of a row. */
  row: Component<{ item: PromptInputSuggestion }>
  /** Shown instead of the rows. */
  emptyList: string
}

/**
 * Places the suggestions before the caller's children, and handles focus and mouse presses for
 * everything inside. Attributes for the outer element can be passed like those of a normal div.
 */
export function PromptFrame(props: ListProps & ComponentProps<"div">) {
  // The controller, row and emptyList must not reach the div as attributes, and the children are
  // placed by hand below the suggestions.
  const [own, rest] = splitProps(props, ["controller", "row", "emptyList", "children"])

  // focusout bubbles, so this runs whenever an element inside the frame loses the focus, also when
  // it only moves within the frame.
  function closeListOnLeave({ relatedTarget }: FocusEvent) {
    const { listID, dispatch } = own.controller
    // The editor and the search field both name the list in aria-controls, so moving between them
    // keeps it open. Moving to a button does not match, nor does a null target, when nothing takes
    // the focus.
    const staysInList = relatedTarget instanceof Element && relatedTarget.matches(`[aria-controls="${listID}"]`)
    // When the user switches to another window, the document has no focus. The list then stays
    // open and is still there on return.
    if (!staysInList && document.hasFocus()) dispatch({ type: "popover.close" })
  }

  // Makes the gaps in the bottom row act as part of the editor.
  function focusOnEmptySpace(event: MouseEvent) {
    const { target } = event
    if (!(target instanceof Element)) return
    // Tests the target itself and not its ancestors, so a press on a button or its icon does not
    // match and works as usual.
    if (!target.matches('[data-component="prompt-controls"], [data-component="prompt-controls"] > [data-slot]')) return
    // Without this the browser would handle the press after the handler and take the focus away
    // from the editor again.
    event.preventDefault()
    own.controller.restoreFocus()
  }

  return (
    <div
      data-mode={own.controller.mode()}
      data-dragging={flag(own.controller.state.drag)}
      onFocusOut={closeListOnLeave}
      onMouseDown={focusOnEmptySpace}
      {...rest}
    >
      <Show when={own.controller.state.popover.type !== "closed"}>
        <Suggestions controller={own.controller} row={own.row} emptyList={own.emptyList} />
      </Show>
      {own.children}
    </div>
  )
}

/**
 * Translates between the controller and the popover: state goes in as plain props, and the user's
 * actions come back as dispatched events.
 */
function Suggestions(props: ListProps) {
  const { t } = useLanguage()
  const popover = () => props.controller.state.popover

  // Picks the one line of text that goes with the rows. The order of the checks decides which text
  // wins.
  function note() {
    // Read once into a constant, so that the check of its type also gives access to the query.
    const list = popover()
    // Comes before the check for rows, so the hint to search for files appears below the first
    // suggestions too, until something is typed after "@".
    if (list.type === "context" && !list.query) return t("ui.promptInput.searchFiles")
    if (props.controller.suggestions().length > 0) return undefined
    // Reached only without rows. An unfinished search must not be reported as having no matches.
    return props.controller.searching() ? t("ui.promptInput.searching") : props.emptyList
  }

  // Keys pressed in the search field go to the same handler as those in the editor, so the list is
  // operated in the same way from both.
  const search = {
    onValueChange: (value: string) => props.controller.dispatch({ type: "popover.query", value }),
    onKeyDown: (event: KeyboardEvent) => props.controller.onKeyDown(event)
  }

  // Only the command menu gets the search field. Highlighting sends just the id of the row, while
  // choosing sends the whole item.
  return (
    <PromptInputPopover
      id={props.controller.listID}
      items={props.controller.suggestions()}
      row={props.row}
      activeID={activeSuggestionID(props.controller.state)}
      note={note()}
      search={popover().type === "command-menu" ? search : undefined}
      onActiveChange={({ id }) => props.controller.dispatch({ type: "popover.active", id })}
      onSelect={(item) => props.controller.dispatch({ type: "popover.select", item })}
    />
  )
}

/**
 * The drag state is both the condition and the kind of material. "image" selects the text for
 * attachments, and any other kind the one for files with the link icon.
 */
export function PromptDragOverlay(props: { controller: PromptController }) {
  const { t } = useLanguage()
  return (
    <Show when={props.controller.state.drag}>
      {(kind) => (
        <div data-component="prompt-drop">
          <Icon name={kind() === "image" ? "attachment" : "link"} size="large" />
          {t(kind() === "image" ? "prompt.dropzone.label" : "prompt.dropzone.file.label")}
        </div>
      )}
    </Show>
  )
}
