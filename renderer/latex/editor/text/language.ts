// Syntax highlighting for LaTeX: commands, the names they refer to, headings, mathematics and comments.

import { HighlightStyle, StreamLanguage, type StringStream, syntaxHighlighting } from "@codemirror/language"
import type { Extension } from "@codemirror/state"
import { Tag } from "@lezer/highlight"

/**
 * The keys serve as the names that token returns, as the Token type and as the ends of the CSS
 * classes, such as qv-tex-math. Renaming a key therefore renames its class.
 */
const TAGS = {
  command: Tag.define(),
  reference: Tag.define(),
  title: Tag.define(),
  math: Tag.define(),
  remark: Tag.define()
}
type Token = keyof typeof TAGS | null

const PLAIN_FILE = /\.(txt|md|csv|tsv|dat|json|ya?ml)$/i
const HEADING = /^(title|part|chapter|(sub){0,2}section|(sub)?paragraph)$/
const NAMING =
  /^(label|\w*ref|\w*cite\w*|input|include\w*|usepackage|RequirePackage|documentclass|bibliography\w*|addbibresource)$/
const MATH_ENVIRONMENT = /^(equation|align|alignat|flalign|gather|multline|eqnarray|displaymath|math)\*?$/
const VERBATIM_ENVIRONMENT = /^([vV]erbatim\*?|lstlisting|minted)$/
/**
 * Maps each opening delimiter to its closing one. A closing delimiter such as \) has no entry, so
 * a stray one starts no formula.
 */
const MATH_ENDS: Record<string, string> = { $: "$", $$: "$$", "\\(": "\\)", "\\[": "\\]" }

interface Scanner {
  /** The command whose argument may follow. */
  command: string
  /** The command whose argument has begun. */
  argumentOf: string
  /** The number of open braces in a heading, including its own. */
  headingDepth: number
  /** The delimiter or the environment name that ends the current formula. */
  mathEnd: string
  /**
   * The literal text that ends the current verbatim block, such as \end{verbatim}, or empty
   * outside of one.
   */
  verbatimEnd: string
}

const latexLanguage = StreamLanguage.define<Scanner>({
  name: "latex",
  // StreamLanguage keeps shallow copies of this state to resume from. Strings and numbers are fine
  // for that; a nested object would need its own copyState.
  startState: () => ({ command: "", argumentOf: "", headingDepth: 0, mathEnd: "", verbatimEnd: "" }),
  token,
  blankLine: endParagraph,
  tokenTable: TAGS,
  languageData: { commentTokens: { line: "%" } }
})

const colors = syntaxHighlighting(
  HighlightStyle.define(Object.entries(TAGS).map(([name, tag]) => ({ tag, class: `qv-tex-${name}` })))
)

/**
 * Rules out a few plain formats instead of listing those of TeX, so .sty, .bib and names without
 * an extension count as LaTeX too.
 */
export const isLatex = (fileName: string) => !PLAIN_FILE.test(fileName)

export const latexHighlighting: Extension = [latexLanguage, colors]

/**
 * Reads one token, and links the parts of a command through the scanner. For \ref{a}, the first
 * call stores the command, the second takes the brace and sets argumentOf, the third returns a as
 * a reference, and the fourth takes the closing brace. The order of the checks matters, since the
 * earlier ones take text that the later ones would misread.
 */
function token(stream: StringStream, scanner: Scanner): Token {
  // This comes first, because %, $ and blank lines have no meaning inside verbatim text.
  if (scanner.verbatimEnd) return readVerbatim(stream, scanner)
  // StreamLanguage calls blankLine for empty lines only. A line of blanks, or the CR that remains
  // on an empty line of a CR LF file, must end the paragraph here.
  if (stream.sol() && stream.match(/^\s+$/)) return endParagraph(scanner)
  // An unfinished argument must not colour the following lines.
  if (stream.sol()) Object.assign(scanner, { command: "", argumentOf: "", headingDepth: 0 })
  const { command, argumentOf } = scanner
  // Both last for one token unless they are set again below, so a command without a brace right
  // after it colours no argument.
  scanner.command = scanner.argumentOf = ""

  if (argumentOf && stream.match(/^[^{}%\\$]+/)) {
    scanner.argumentOf = stream.peek() === "}" ? argumentOf : ""
    return readArgument(stream.current(), argumentOf, scanner)
  }
  // Taken here so that in \section{A \ref{b} c} the brace that closes \ref doesn't reach
  // readHeading and end the title.
  if (argumentOf && stream.eat("}")) return null
  if (command && stream.match(/^\*?(\[[^\]]*\])*\{/)) {
    if (HEADING.test(command)) scanner.headingDepth = 1
    else scanner.argumentOf = command
    return null
  }
  // The s flag lets the dot match a CR at the end of the line as well.
  if (stream.match(/^%.*/s)) return "remark"
  // Must precede mathematics and commands, or the dollar sign in \verb|$| would open a formula.
  if (stream.match(/^\\verb\*?([^a-z]).*?\1/i)) return null

  // Within $…$ only a single $ counts. In $a$$b$ the middle pair thus closes one formula and opens
  // the next, instead of being read as $$.
  const delimiter = matchText(stream, scanner.mathEnd === "$" ? /^\$/ : /^(\$\$?|\\[()[\]])/)
  if (delimiter) {
    // A delimiter other than the awaited one leaves an open formula as it is, so a $ within align
    // doesn't end it.
    scanner.mathEnd = delimiter === scanner.mathEnd ? "" : scanner.mathEnd || (MATH_ENDS[delimiter] ?? "")
    return "math"
  }
  // A lone backslash at the end of a line gives an empty name, whereas undefined means that no
  // command starts here.
  const name = matchText(stream, /^\\([a-z@]+|\p{L}+|.?)/iu)?.slice(1)
  if (name === "begin" || name === "end" || HEADING.test(name ?? "") || NAMING.test(name ?? "")) {
    scanner.command = name ?? ""
    return "command"
  }
  if (name === undefined && scanner.headingDepth > 0) return readHeading(stream, scanner)
  if (name === undefined && !stream.match(/^[^\\%$]+/)) stream.next()
  return scanner.mathEnd ? "math" : name === undefined ? null : "command"
}

/**
 * Counts braces to find the end of the heading: \section{A {b}} goes from 1 to 2, then to 1 and 0.
 * Braces in a formula count too, so mathEnd is tested only after the counting.
 */
function readHeading(stream: StringStream, scanner: Scanner): Token {
  const isText = stream.match(/^[^\\%${}]+/)
  const brace = isText ? undefined : stream.next()
  if (brace === "{") scanner.headingDepth++
  if (brace === "}") scanner.headingDepth--
  if (scanner.mathEnd) return "math"
  return isText ? "title" : null
}

/**
 * Lets the name in \begin or \end switch the state for the tokens that follow. An environment
 * inside an open formula keeps the outer end, and a star is part of the name, so \end{align}
 * doesn't close align*.
 */
function readArgument(text: string, command: string, scanner: Scanner): Token {
  if (command === "begin" && VERBATIM_ENVIRONMENT.test(text)) scanner.verbatimEnd = `\\end{${text}}`
  else if (command === "begin" && MATH_ENVIRONMENT.test(text)) scanner.mathEnd ||= text
  else if (command === "end" && text === scanner.mathEnd) scanner.mathEnd = ""
  return "reference"
}

function readVerbatim(stream: StringStream, scanner: Scanner): Token {
  // The search covers the current line only. It stops before the \end, which the next call then
  // reads as an ordinary command.
  if (stream.skipTo(scanner.verbatimEnd)) scanner.verbatimEnd = ""
  else stream.skipToEnd()
  return null
}

/** In TeX a formula ends with its paragraph, so a single $ does not colour the rest of the file. */
function endParagraph(scanner: Scanner) {
  scanner.mathEnd = ""
  return null
}

/**
 * Since current() returns all text since the token began, the result is the match alone only if
 * nothing was consumed before the call.
 */
const matchText = (stream: StringStream, pattern: RegExp) => (stream.match(pattern) ? stream.current() : undefined)
