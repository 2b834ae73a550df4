// Creates the CodeMirror view of one file, and updates it with the editor's props.

import { Compartment, EditorState, type Extension } from "@codemirror/state"
import { EditorView } from "@codemirror/view"
import { createComputed, createEffect, createMemo, getOwner, on, onCleanup, untrack } from "solid-js"
import type { Text as SharedText } from "yjs"
import { editingBasics } from "#renderer/latex/editor/basics.ts"
import { type ClosedEditor, storeHistory } from "#renderer/latex/editor/closed-editor.ts"
import { cursorInView, visibleArea } from "#renderer/latex/editor/cursor-in-view.ts"
import { controlOwner } from "#renderer/latex/editor/overlay/controls.ts"
import { markLackingCharacters } from "#renderer/latex/editor/overlay/encoding.ts"
import { latexErrors, markUnescapedPercent, setLatexErrors } from "#renderer/latex/editor/overlay/errors.ts"
import { latexProposals, latexReviewField, setLatexReview } from "#renderer/latex/editor/overlay/proposals.ts"
import { latexSelectionChat } from "#renderer/latex/editor/overlay/quote.tsx"
import { latexSearch, openSearch } from "#renderer/latex/editor/overlay/search.tsx"
import type { LatexEditorCommands, LatexEditorProps, LatexJump } from "#renderer/latex/editor/props.ts"
import { bindSharedText, isUserEdit, replaceText, type SharedBinding } from "#renderer/latex/editor/text/binding.ts"
import { resumeHistory, undoStateOf } from "#renderer/latex/editor/text/history.ts"
import { isLatex, latexHighlighting } from "#renderer/latex/editor/text/language.ts"
import { createLatexEditorPreference } from "#renderer/latex/preference.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The `at` of each jump that was performed. Kept outside of the editors, so a new one doesn't repeat old jumps. */
const performedJumps = new WeakMap<LatexJump, number>()

export function createFileEditor(props: LatexEditorProps, parent: HTMLElement, previous: ClosedEditor | undefined) {
  let binding: SharedBinding | undefined
  /** The previous editor's state, until this one has taken it over. */
  let stateToRestore = previous
  const settings = new Compartment()
  const currentSettings = createSettings(props)
  const view = new EditorView({
    parent,
    extensions: [
      editingBasics(() => props.onSave?.()),
      settings.of(currentSettings()),
      controlOwner.of(getOwner()),
      reportComposition(props),
      cursorInView,
      latexSearch,
      latexProposals,
      latexErrors,
      latexSelectionChat(props),
      props.fileKey ? storeHistory(props.fileKey) : [],
      // The shared text tells more exactly what others have changed, but the first edit can't wait for it.
      EditorView.domEventObservers({ keydown: resumeBeforeEdit, beforeinput: resumeBeforeEdit })
    ],
    dispatchTransactions(transactions) {
      view.update(transactions)
      const edits = transactions.filter(isUserEdit)
      for (const edit of edits) binding?.push(edit)
      if (edits.length > 0) props.onInput?.(view.state.doc.toString())
    }
  })
  onCleanup(() => view.destroy())

  // `createComputed` inserts the text before any effect looks for a line in it.
  const shared = createMemo(() => props.shared)
  createComputed(() => {
    const text = shared()
    binding = text && bindSharedText(view, text)
    if (binding) onCleanup(binding.release)
    else createComputed(() => replaceText(view, props.value))
    if (text) resume(text)
  })
  // For files without a shared text.
  createEffect(() => !shared() && !props.disabled && !props.awaitsShared && resume())

  function resumeBeforeEdit() {
    if (stateToRestore && !props.disabled) resume()
  }

  function resume(text?: SharedText) {
    resumeHistory(view, stateToRestore, text)
    stateToRestore = undefined
  }

  createComputed(on(currentSettings, (next) => view.dispatch({ effects: settings.reconfigure(next) }), { defer: true }))

  // While a file is loading, its text is empty and the editor is locked.
  const hasArrived = createMemo((before) => before || props.value !== "" || !props.disabled, false)
  createEffect(
    on(hasArrived, (arrived) => {
      if (!arrived) return
      if (previous) restorePosition(view, previous)
      else view.dispatch({ selection: { anchor: firstTextPosition(view.state.doc.toString()) } })
      followErrors(view, props)
      followReview(view, props)
      followJumps(view, props)
    })
  )

  const commands: LatexEditorCommands = {
    focus() {
      if (view.plugin(cursorInView)?.isScrolledAway()) {
        const { left, top, bottom } = visibleArea(view)
        view.dispatch({ selection: { anchor: view.posAtCoords({ x: left, y: (top + bottom) / 2 }, false) } })
      }
      view.focus()
    },
    find: () => void openSearch(view),
    line: () => view.state.doc.lineAt(view.state.selection.main.head).number
  }
  const captureState = (): ClosedEditor =>
    stateToRestore ?? {
      ...undoStateOf(view, binding?.shared),
      cursor: view.state.selection.main.head,
      scroll: view.scrollSnapshot()
    }
  return { commands, captureState }
}

function createSettings(props: LatexEditorProps) {
  const { t } = useLanguage()
  const preference = createLatexEditorPreference()
  const disabled = createMemo(() => Boolean(props.disabled))
  const label = createMemo(() => props.label)
  const encoding = createMemo(() => props.encoding ?? "")
  const titleOfLacking = (character: string) =>
    t("quorvel.latex.lackingCharacter", { character, encoding: encoding().toUpperCase() })
  return createMemo((): Extension => [
    // `readOnly` instead of `editable: false`: the editor keeps the focus during a short lock.
    EditorState.readOnly.of(disabled()),
    EditorView.contentAttributes.of({ "aria-label": label() }),
    // While the file is loading, a word that an input method begins here would be lost.
    disabled() ? [] : EditorView.contentAttributes.of({ "data-main-field": "" }),
    EditorView.domEventObservers({ focus: restoreCaret }),
    EditorView.editorAttributes.of({ style: `font-size: ${preference.fontSize()}px` }),
    preference.wordWrap() ? EditorView.lineWrapping : [],
    isLatex(label()) ? [latexHighlighting, markUnescapedPercent(t("quorvel.latex.lostBehindPercent"))] : [],
    encoding() ? markLackingCharacters(encoding(), titleOfLacking) : []
  ])
}

/**
 * Without a click, the browser has put the caret at the start of the text. The editor's own correction fails if the page
 * is busy for 200 ms.
 */
function restoreCaret(_: Event, view: EditorView) {
  if (view.contentDOM.contains(getSelection()!.anchorNode)) view.focus()
}

/** Reports the end of a composition also when the editor is removed, because saving waits for it. */
function reportComposition(props: LatexEditorProps) {
  let isActive = false
  function report(active: boolean) {
    if (active === isActive) return
    isActive = active
    props.onComposition?.(active)
  }
  onCleanup(() => report(false))
  return EditorView.domEventObservers({
    compositionstart: () => report(true),
    compositionend: () => report(false),
    blur: () => report(false)
  })
}

function restorePosition(view: EditorView, { cursor, scroll }: ClosedEditor) {
  const anchor = Math.min(cursor, view.state.doc.length)
  view.dispatch({ selection: { anchor }, effects: scroll ?? EditorView.scrollIntoView(anchor, { y: "center" }) })
}

/** A new paper begins below its only heading: text before its preamble would be an error. */
function firstTextPosition(source: string) {
  const heading = /\\maketitle\s+\\section\{[^}]*\}\n(?=\s*\\end\{document\})/.exec(source)
  return heading ? heading.index + heading[0].length : 0
}

function followErrors(view: EditorView, props: LatexEditorProps) {
  const { t } = useLanguage()
  // Compares by value: an equal list must not restore markers that typing has removed.
  const errors = createMemo(() => props.compileErrors?.map(({ line, message }) => ({ line, message })) ?? [], [], {
    equals: (before, after) => JSON.stringify(before) === JSON.stringify(after)
  })
  createEffect(
    on(errors, (errors) =>
      view.dispatch({ effects: setLatexErrors.of({ errors, label: t("quorvel.latex.lineError") }) })
    )
  )
}

function followReview(view: EditorView, props: LatexEditorProps) {
  const focusID = createMemo(() => props.reviewFocusID ?? "")
  const options = createMemo(() => ({
    actions: props.reviewActions ?? [],
    readonly: Boolean(props.reviewReadonly),
    busy: Boolean(props.reviewBusy),
    focusID: focusID(),
    onReview: props.onReview
  }))
  let revealedID = ""
  createEffect(
    on(options, (options) => {
      view.dispatch({ effects: setLatexReview.of(options) })
      const focused = view.state.field(latexReviewField).entries.find(({ action }) => action.id === options.focusID)
      if (focused && focused.action.id !== revealedID)
        view.dispatch({ effects: EditorView.scrollIntoView(focused.to, { y: "center" }) })
      revealedID = focused?.action.id ?? ""
    })
  )
}

function followJumps(view: EditorView, props: LatexEditorProps) {
  createEffect(() => {
    const { jump, path } = props
    if (jump?.path !== path || performedJumps.get(jump) === jump.at) return
    performedJumps.set(jump, jump.at)
    const { doc } = view.state
    const { from } = doc.line(Math.min(Math.max(1, Math.trunc(jump.line) || 1), doc.lines))
    untrack(() => {
      view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: "center" }) })
      if (jump.mayFocus()) view.focus()
    })
  })
}
