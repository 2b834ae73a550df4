// What makes CodeMirror an editor: history, cursor, line numbers and keys.

import { defaultKeymap, historyKeymap, indentWithTab, simplifySelection } from "@codemirror/commands"
import { bracketMatching } from "@codemirror/language"
import { Compartment, EditorSelection, EditorState, type Extension, type StateCommand } from "@codemirror/state"
import {
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers
} from "@codemirror/view"
import { undoHistory } from "#renderer/latex/editor/text/history.ts"
import { lineEndings } from "#renderer/latex/editor/text/line-endings.ts"
import { editorTheme } from "#renderer/latex/editor/theme.ts"

export const editingBasics = (save: () => void): Extension => [
  lineEndings,
  undoHistory,
  severalCursors(),
  dropCursor(),
  lineNumbers(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  bracketMatching(),
  editorTheme,
  tabsThrough(),
  // CodeMirror would write all of the file into the paper. The conversation beside it takes what is dropped anywhere.
  EditorView.domEventHandlers({ drop: ({ dataTransfer }) => Boolean(dataTransfer?.files.length) }),
  keymap.of([
    {
      key: "Mod-s",
      scope: "editor search-panel",
      run() {
        save()
        return true
      }
    },
    { key: "Enter", run: breakLine, shift: breakLine },
    ...defaultKeymap.filter(({ run }) => run !== simplifySelection),
    // A single selection stays, for its button, which Escape and Tab lead to.
    { key: "Escape", run: (view) => view.state.selection.ranges.length > 1 && simplifySelection(view) },
    ...historyKeymap,
    indentWithTab
  ])
]

/** The browser draws only one cursor. CodeMirror draws any number, but that makes each key a third slower. */
function severalCursors(): Extension {
  const drawing = new Compartment()
  return [
    EditorState.allowMultipleSelections.of(true),
    drawing.of([]),
    EditorState.transactionExtender.of(({ startState, newSelection }) => {
      const [were, are] = [startState.selection.ranges.length > 1, newSelection.ranges.length > 1]
      return were === are ? null : { effects: drawing.reconfigure(are ? drawSelection() : []) }
    })
  ]
}

/** Whoever has come with Tab, or pressed Escape, goes on with Tab and leaves the text as it was. Else it indents. */
function tabsThrough(): Extension {
  const pressedHere = new Set<string>()
  return EditorView.domEventHandlers({
    keydown: ({ key }) => void pressedHere.add(key),
    keyup({ key }, view) {
      const isFromHere = pressedHere.delete(key)
      // CodeMirror ends this mode at the next other key. After Escape its own would end after two seconds.
      if ((key === "Tab" && !isFromHere) || (key === "Escape" && isFromHere)) view.setTabFocusMode(Infinity)
    },
    mousedown: (_, view) => view.setTabFocusMode(false),
    blur: () => pressedHere.clear()
  })
}

/** Keeps the indentation. CodeMirror's own commands take the CR of an empty line for some. */
const breakLine: StateCommand = ({ state, dispatch }) => {
  if (state.readOnly) return false
  const change = state.changeByRange(({ from, to }) => {
    const before = state.sliceDoc(state.doc.lineAt(from).from, from)
    const insert = `\n${/^[ \t]*/.exec(before)?.[0]}`
    return { changes: { from, to, insert }, range: EditorSelection.cursor(from + insert.length) }
  })
  dispatch(state.update(change, { scrollIntoView: true, userEvent: "input" }))
  return true
}
