import { createHighlighterCore, type GrammarState, type ThemedToken } from "shiki/core"
import { createJavaScriptRegexEngine } from "shiki/engine/javascript"
import { bundledLanguages } from "#renderer/content/highlight/languages.ts"
import { CODE_THEME, codeTheme } from "#renderer/content/highlight/theme.ts"
import type { HighlightToken } from "#renderer/content/markdown/protocol.ts"

const BOLD = 2
/** Longer lines are minified code or data, and some grammars take seconds for them. */
const MAX_LINE_LENGTH = 2000
/** A grammar compiles its patterns on its first line. With the default limit, a busy machine colors only half of it. */
const LINE_LIMIT_MS = 5000

/** Read before the highlighter gets the theme, as it replaces the colors with placeholders. */
const foreground = codeTheme.colors["editor.foreground"]
let core: ReturnType<typeof createHighlighterCore> | undefined

/** Returns a function that tokenizes whole lines, continuing from `state`, or undefined without a grammar. */
export async function loadTokenizer(lang: string) {
  const grammar = bundledLanguages[lang]
  if (!grammar) return undefined
  core ??= createHighlighterCore({ themes: [codeTheme], engine: createJavaScriptRegexEngine({ forgiving: true }) })
  const highlighter = await core
  if (!highlighter.getLoadedLanguages().includes(lang)) await highlighter.loadLanguage(grammar)
  return (code: string, state: GrammarState | undefined) => {
    const options = {
      lang,
      theme: CODE_THEME,
      tokenizeMaxLineLength: MAX_LINE_LENGTH,
      tokenizeTimeLimit: LINE_LIMIT_MS
    }
    const { tokens, grammarState } = highlighter.codeToTokens(code, {
      ...options,
      ...(state && { grammarState: state })
    })
    return { lines: tokens.map((line) => joinSameStyle(line.map(toHighlightToken))), state: grammarState }
  }
}

function toHighlightToken({ content, color, fontStyle = 0 }: ThemedToken): HighlightToken {
  const isColored = color && color !== foreground
  const style = [isColored && `color:${color}`, fontStyle > 0 && fontStyle & BOLD && "font-weight:600"]
  return [content, style.filter(Boolean).join(";")]
}

/** Joins neighbors of the same color, as each token costs the page an element. Spaces take the color before them. */
function joinSameStyle(line: readonly HighlightToken[]) {
  const joined: HighlightToken[] = []
  for (const [text, style] of line) {
    const last = joined.at(-1)
    if (last && (last[1] === style || !text.trim())) joined[joined.length - 1] = [last[0] + text, last[1]]
    else joined.push([text, style])
  }
  return joined
}
