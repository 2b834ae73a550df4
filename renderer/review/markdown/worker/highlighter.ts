import { createHighlighterCore, type GrammarState, type ThemedToken } from "shiki/core"
import { createJavaScriptRegexEngine } from "shiki/engine/javascript"
import { bundledLanguages } from "#renderer/review/highlight/languages.ts"
import { CODE_THEME, codeTheme } from "#renderer/review/highlight/theme.ts"
import type { HighlightToken } from "#renderer/review/markdown/protocol.ts"

const BOLD = 2
/** A longer line is minified or data, and some grammars take seconds over it. */
const LONGEST_LINE = 2000
/** A grammar compiles its patterns during its first line. On a busy machine the default would leave that line half coloured. */
const LINE_LIMIT_MS = 5000

/** Read before the highlighter gets the theme: it replaces the colours in it by placeholders. */
const foreground = codeTheme.colors["editor.foreground"]
let core: ReturnType<typeof createHighlighterCore> | undefined

/** Tokenises whole lines, going on from `state`. Nothing for a language that has no grammar. */
export async function loadTokenizer(lang: string) {
  const grammar = bundledLanguages[lang]
  if (!grammar) return undefined
  core ??= createHighlighterCore({ themes: [codeTheme], engine: createJavaScriptRegexEngine({ forgiving: true }) })
  const highlighter = await core
  if (!highlighter.getLoadedLanguages().includes(lang)) await highlighter.loadLanguage(grammar)
  return (code: string, state: GrammarState | undefined) => {
    const options = { lang, theme: CODE_THEME, tokenizeMaxLineLength: LONGEST_LINE, tokenizeTimeLimit: LINE_LIMIT_MS }
    const { tokens, grammarState } = highlighter.codeToTokens(code, {
      ...options,
      ...(state && { grammarState: state })
    })
    return { lines: tokens.map((line) => joinAlike(line.map(styled))), state: grammarState }
  }
}

function styled({ content, color, fontStyle = 0 }: ThemedToken): HighlightToken {
  const colored = color && color !== foreground
  const style = [colored && `color:${color}`, fontStyle > 0 && fontStyle & BOLD && "font-weight:600"]
  return [content, style.filter(Boolean).join(";")]
}

/** Grammars cut finer than colours do, and each colour costs the page an element. A blank takes the colour before it. */
function joinAlike(line: readonly HighlightToken[]) {
  const joined: HighlightToken[] = []
  for (const [text, style] of line) {
    const last = joined.at(-1)
    if (last && (last[1] === style || !text.trim())) joined[joined.length - 1] = [last[0] + text, last[1]]
    else joined.push([text, style])
  }
  return joined
}
