// The panel for finding and replacing text.

import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  replaceAll,
  replaceNext,
  search,
  searchPanelOpen,
  SearchQuery,
  selectNextOccurrence,
  setSearchQuery
} from "@codemirror/search"
import { type EditorState, type Extension, Prec } from "@codemirror/state"
import { EditorView, keymap, type Panel, runScopeHandlers } from "@codemirror/view"
import { createSignal } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { drawControls } from "#renderer/latex/editor/overlay/controls.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * Sets up CodeMirror's search with a panel drawn by Solid. The query lives in the editor state:
 * typing in a field dispatches a new query, the panel's update puts the resulting state into a
 * signal, and the fields show what it holds. The find and replace commands read the same query.
 * Keys pressed in the panel don't reach the editor's content, so the panel itself runs the
 * bindings with this scope.
 */
const scope = "editor search-panel"

/**
 * Mod-d has no scope and so works only in the text, while the other keys also work from the panel.
 * The raised precedence puts these bindings before those of normal precedence.
 */
export const latexSearch: Extension = [
  search({
    literal: true,
    createPanel: latexSearchPanel,
    scrollToMatch: (range) => EditorView.scrollIntoView(range, { yMargin: 64 })
  }),
  Prec.high(
    keymap.of([
      { key: "Mod-f", run: openSearch, scope },
      { key: "F3", run: findNext, shift: findPrevious, scope },
      { key: "Mod-g", run: findNext, shift: findPrevious, scope },
      { key: "Escape", run: closeSearchPanel, scope },
      { key: "Mod-d", run: selectNextOccurrence }
    ])
  )
]

/**
 * Whether the panel was open must be read before it opens. CodeMirror fills the query of a new
 * panel from the selection, so it is emptied afterwards, but one that was already open isn't
 * emptied here. Returning true marks the key as handled.
 */
export function openSearch(view: EditorView) {
  const wasOpen = searchPanelOpen(view.state)
  openSearchPanel(view)
  if (!wasOpen) setQuery(view, "", "")
  return true
}

/** Literal, because the \t of \textbf and the \n of \newcommand would otherwise mean a tab and a line break. */
const setQuery = (view: EditorView, search: string, replace: string) =>
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search, replace, literal: true })) })

/** The fields have no state of their own but show the editor's query, so they always match what will be replaced. */
function latexSearchPanel(view: EditorView): Panel {
  const [state, setState] = createSignal(view.state)
  const { dom, destroy } = drawControls(view, "div", () => <SearchControls view={view} state={state()} />)
  return {
    dom,
    destroy,
    top: true,
    // An element can take the focus only once it is in the page, so this waits for mount.
    mount: () => dom.querySelector("input")?.focus(),
    update: (update) => void setState(update.state)
  }
}

function SearchControls(props: { view: EditorView; state: EditorState }) {
  const { t } = useLanguage()
  const query = () => getSearchQuery(props.state)

  function onKeyDown(event: KeyboardEvent) {
    // The default action is suppressed only if a binding has handled the key, so ordinary letters
    // still reach the fields. During an IME composition the keys belong to the input method.
    if (!isComposing(event) && runScopeHandlers(props.view, event, "search-panel")) event.preventDefault()
  }

  function findOnEnter(event: KeyboardEvent) {
    if (event.key !== "Enter" || isComposing(event)) return
    event.preventDefault()
    const find = event.shiftKey ? findPrevious : findNext
    find(props.view)
  }

  // Each input event replaces the whole query, so a field also passes on the other's current
  // value. Otherwise typing in one would empty the other. A read-only document disables the
  // replace buttons but not the search.
  return (
    <div data-component="latex-search" role="search" data-takes-escape on:keydown={onKeyDown}>
      <div data-slot="latex-search-fields">
        <TextInput
          main-field="true"
          placeholder={t("quorvel.latex.search")}
          aria-label={t("quorvel.latex.search")}
          value={query().search}
          onInput={(event) => setQuery(props.view, event.currentTarget.value, query().replace)}
          onKeyDown={findOnEnter}
        />
        <TextInput
          placeholder={t("quorvel.latex.replace")}
          aria-label={t("quorvel.latex.replace")}
          value={query().replace}
          onInput={(event) => setQuery(props.view, query().search, event.currentTarget.value)}
        />
      </div>
      <div data-slot="latex-search-actions">
        <ToolButton icon="chevron-up" label={t("quorvel.latex.previous")} onClick={() => findPrevious(props.view)} />
        <ToolButton icon="chevron-down" label={t("quorvel.latex.next")} onClick={() => findNext(props.view)} />
        <Button variant="ghost" size="compact" disabled={props.state.readOnly} onClick={() => replaceNext(props.view)}>
          {t("quorvel.latex.replace")}
        </Button>
        <Button variant="ghost" size="compact" disabled={props.state.readOnly} onClick={() => replaceAll(props.view)}>
          {t("quorvel.latex.all")}
        </Button>
        <ToolButton icon="close" label={t("quorvel.close")} onClick={() => closeSearchPanel(props.view)} />
      </div>
    </div>
  )
}
