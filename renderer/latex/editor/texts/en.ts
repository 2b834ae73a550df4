/**
 * Holds the English wording of the LaTeX editor's interface, and adds its keys to the shared Texts
 * type. The Chinese files derive their type from this object, so a key added or renamed here
 * concerns them too.
 */
const texts = {
  "quorvel.latex.editorLoading": "Loading the editor…",
  "quorvel.latex.editorFailed": "The editor could not be loaded.",
  "quorvel.latex.search": "Find",
  "quorvel.latex.replace": "Replace",
  "quorvel.latex.all": "Replace all",
  "quorvel.latex.previous": "Previous match",
  "quorvel.latex.next": "Next match",
  "quorvel.latex.quoteSelection": "Add to conversation",
  "quorvel.latex.lineError": "Compile error",
  "quorvel.latex.lostBehindPercent": "The text after % is missing from the PDF. Write a percent sign as \\%.",
  "quorvel.latex.lackingCharacter":
    "{{encoding}}, the encoding of this file, lacks the character {{character}}, so the PDF can’t show it. Use a LaTeX command instead, or let the document declare utf8."
} as const
export default texts

/**
 * This merges into the Texts interface for the type checker and does nothing at run time. The
 * names in double braces are part of the literal types.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
