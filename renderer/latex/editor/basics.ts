// The basic editor features: history, cursors, line numbers and key bindings.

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
  multipleCursors(),
  dropCursor(),
  lineNumbers(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  bracketMatching(),
  editorTheme,
  tabFocusMode(),
  // CodeMirror would insert the content of dropped files. Handling the event here leaves them to the conversation.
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
    // `simplifySelection` would also clear a single selection, which Escape and Tab need to reach its quote button.
    { key: "Escape", run: (view) => view.state.selection.ranges.length > 1 && simplifySelection(view) },
    ...historyKeymap,
    indentWithTab
  ])
]

/** Draws several cursors only when needed: CodeMirror's own drawing makes each key press a third slower. */
function multipleCursors(): Extension {
  const drawing = new Compartment()
  return [
    EditorState.allowMultipleSelections.of(true),
    drawing.of([]),
    EditorState.transactionExtender.of(({ startState, newSelection }) => {
      const hadSeveral = startState.selection.ranges.length > 1
      const hasSeveral = newSelection.ranges.length > 1
      return hadSeveral === hasSeveral ? null : { effects: drawing.reconfigure(hasSeveral ? drawSelection() : []) }
    })
  ]
}

/** Tab leaves the editor if the user came with Tab or pressed Escape. Otherwise it indents. */
function tabFocusMode(): Extension {
  const keysPressedHere = new Set<string>()
  return EditorView.domEventHandlers({
    keydown: ({ key }) => void keysPressedHere.add(key),
    keyup({ key }, view) {
      const isFromHere = keysPressedHere.delete(key)
      // Infinity, because CodeMirror would end the mode two seconds after Escape. The next other key still ends it.
      if ((key === "Tab" && !isFromHere) || (key === "Escape" && isFromHere)) view.setTabFocusMode(Infinity)
    },
    mousedown: (_, view) => view.setTabFocusMode(false),
    blur: () => keysPressedHere.clear()
  })
}

/** Keeps the indentation. CodeMirror's own command would treat the CR of an empty line as indentation. */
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
