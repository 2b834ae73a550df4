// Highlights growing code: a finished line is tokenized once, the last one with every delta.

import type { GrammarState } from "shiki/core"
import { languageNamed } from "#renderer/content/highlight/languages.ts"
import { beginsWith, type Highlighting, type HighlightToken } from "#renderer/content/markdown/protocol.ts"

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

export async function highlightWhole(code: string, requestedLanguage: string): Promise<Highlighting> {
  const { stable, unstable, language } = (await continueHighlighting(undefined, code, requestedLanguage)).highlighting
  return { language, reset: true, stable: [...stable, ...unstable], unstable: [] }
}

export async function continueHighlighting(previous: CodeStream | undefined, code: string, requestedLanguage: string) {
  const { language, tokenize } = await chooseLanguage(languageNamed(requestedLanguage.toLowerCase()))
  const continued = previous?.language === language && beginsWith(code, previous.source) ? previous : undefined
  const start = continued?.source.length ?? 0
  const end = code.lastIndexOf("\n") + 1
  const finishedPart =
    end > start ? tokenize(code.slice(start, end - 1), continued?.state) : { lines: [], state: continued?.state }
  const highlighting: Highlighting = {
    language,
    reset: !continued,
    stable: finishedPart.lines.flatMap((line) => [...line.filter(hasText), lineBreak]),
    unstable: tokenize(code.slice(end), finishedPart.state).lines.flat().filter(hasText)
  }
  const stream: CodeStream = { language, source: code.slice(0, end), state: finishedPart.state }
  return { highlighting, stream }
}

async function chooseLanguage(language: string): Promise<{ language: string; tokenize: Tokenizer }> {
  const tokenize =
    language !== "text" &&
    (await (await import("#renderer/content/markdown/worker/highlighter.ts")).loadTokenizer(language))
  return tokenize ? { language, tokenize } : { language: "text", tokenize: tokenizePlain }
}

const tokenizePlain: Tokenizer = (code) => ({ lines: code.split("\n").map((line) => [[line, ""]]), state: undefined })
const lineBreak: HighlightToken = ["\n", ""]
const hasText = ([text]: HighlightToken) => text !== ""
