// Highlights growing code: a finished line is tokenized once, the last one with every delta.

import type { GrammarState } from "shiki/core"
import { languageNamed } from "#renderer/review/highlight/languages.ts"
import { beginsWith, type Highlighting, type HighlightToken } from "#renderer/review/markdown/protocol.ts"

export interface CodeStream {
  language: string
  /** The finished lines, each with its line break. */
  source: string
  /** The grammar's state after these lines: inside a string, a comment. */
  state: GrammarState | undefined
}

type Tokenizer = (
  code: string,
  state: GrammarState | undefined
) => { lines: HighlightToken[][]; state: GrammarState | undefined }

export async function highlightWhole(code: string, requested: string): Promise<Highlighting> {
  const { stable, unstable, language } = (await highlightMore(undefined, code, requested)).highlighting
  return { language, reset: true, stable: [...stable, ...unstable], unstable: [] }
}

export async function highlightMore(previous: CodeStream | undefined, code: string, requested: string) {
  const { language, tokenize } = await chooseLanguage(languageNamed(requested.toLowerCase()))
  const known = previous?.language === language && beginsWith(code, previous.source) ? previous : undefined
  const start = known?.source.length ?? 0
  const end = code.lastIndexOf("\n") + 1
  const finished = end > start ? tokenize(code.slice(start, end - 1), known?.state) : { lines: [], state: known?.state }
  const highlighting: Highlighting = {
    language,
    reset: !known,
    stable: finished.lines.flatMap((line) => [...line.filter(hasText), lineBreak]),
    unstable: tokenize(code.slice(end), finished.state).lines.flat().filter(hasText)
  }
  const stream: CodeStream = { language, source: code.slice(0, end), state: finished.state }
  return { highlighting, stream }
}

async function chooseLanguage(language: string): Promise<{ language: string; tokenize: Tokenizer }> {
  const tokenize =
    language !== "text" &&
    (await (await import("#renderer/review/markdown/worker/highlighter.ts")).loadTokenizer(language))
  return tokenize ? { language, tokenize } : { language: "text", tokenize: plain }
}

const plain: Tokenizer = (code) => ({ lines: code.split("\n").map((line) => [[line, ""]]), state: undefined })
const lineBreak: HighlightToken = ["\n", ""]
const hasText = ([text]: HighlightToken) => text !== ""
