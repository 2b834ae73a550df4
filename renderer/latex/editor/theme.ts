// CodeMirror's own styles are outside of all CSS layers, so only a CodeMirror theme can override them.

import { EditorView } from "@codemirror/view"

/**
 * Mixing with transparent gives a tint, not a solid colour: accent(22) is the accent at 22%
 * opacity. CodeMirror draws the selection behind the text, so a solid background on the active
 * line would hide it.
 */
const accent = (percent: number) => `color-mix(in srgb, var(--v2-text-text-accent) ${percent}%, transparent)`
/**
 * The same kind of tint for search matches, made from the warning colour so that they stand out
 * from the selection.
 */
const highlighter = (percent: number) => `color-mix(in srgb, var(--v2-state-fg-warning) ${percent}%, transparent)`

/**
 * Colours come from CSS variables, so they follow the page without a separate dark theme. The long
 * selector for the focused selection repeats the path that CodeMirror's base theme uses, as a
 * shorter one would be less specific and lose. Rounding the line height keeps lines on whole
 * pixels: a 13px font gives 22.1px, which becomes 22px. The selected match has the same tint as
 * the others and differs by its outline.
 */
export const editorTheme = EditorView.theme({
  "&": { height: "100%", color: "var(--v2-text-text-base)" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "var(--font-family-mono)", lineHeight: "round(1.7em, 1px)" },
  ".cm-content": { padding: "8px 0 48px", caretColor: "var(--v2-text-text-accent)" },
  ".cm-line": { padding: "0 12px 0 4px" },
  ".cm-cursor, .cm-dropCursor": { borderLeft: "1.5px solid var(--v2-text-text-accent)" },
  ".cm-selectionBackground": { background: "var(--v2-overlay-simple-overlay-pressed)" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": { background: accent(22) },
  ".cm-activeLine": { background: accent(6) },
  ".cm-gutters, .cm-gutters.cm-gutters-before": {
    border: "none",
    background: "var(--v2-background-bg-base)",
    color: "var(--v2-text-text-faint)"
  },
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "32px", padding: "0 0 0 8px", fontSize: "12px" },
  ".cm-activeLineGutter": { background: accent(6), color: "var(--v2-text-text-accent)", fontWeight: "700" },
  "&.cm-focused .cm-matchingBracket": { background: accent(16) },
  "&.cm-focused .cm-nonmatchingBracket": { background: "none" },
  ".cm-searchMatch": { background: highlighter(20) },
  ".cm-searchMatch-selected": { background: highlighter(20), outline: "1px solid var(--v2-state-fg-warning)" },
  ".cm-panels": { zIndex: "1", background: "var(--v2-background-bg-base)", color: "inherit" },
  ".cm-panels-top": { borderBottom: "1px solid var(--v2-border-border-muted)" },
  ".cm-tooltip": { zIndex: "var(--z-sticky)", border: "none", background: "none" }
})
