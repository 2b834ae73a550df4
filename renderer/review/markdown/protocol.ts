// What the page and the markdown worker say to each other.

/** A text cut into blocks that can be rendered independently. */
export interface MarkdownProjection {
  text: string
  /** A block that has not changed since the previous projection is the same object. */
  blocks: readonly ProjectedBlock[]
}

export interface ProjectedBlock {
  /** "full" is finished prose, "live" the unfinished end of a stream. */
  mode: "full" | "live" | "code"
  /** The slice of the text, with the blank lines that follow it. */
  raw: string
  /** What is rendered: code without its fences, or prose (healed, when live) after the link definitions it uses. */
  src: string
  language?: string | undefined
  /** Of code: its fence is closed. */
  complete?: boolean | undefined
}

export type HighlightToken = readonly [text: string, style: string]

/** Code without colours, cut like highlighted code: a line break is a token of its own. */
export const plainTokens = (code: string): HighlightToken[] =>
  code.split(/(\n)/).flatMap((text) => (text ? [[text, ""] as const] : []))

export interface Conversion {
  /** Not sanitised. A formula is an empty `span` whose `data-formula` names its entry in `formulas`. */
  html: string
  /** KaTeX's own HTML. It is laid out by inline styles, which the sanitiser allows to nothing that a model wrote. */
  formulas: Readonly<Record<string, string>>
}

export interface Highlighting {
  /** The one that was used: "text" for a language that the highlighter does not know. */
  language: string
  /** `stable` replaces the tokens sent so far; otherwise it extends them. */
  reset: boolean
  stable: readonly HighlightToken[]
  /** The last line, which may still change. */
  unstable: readonly HighlightToken[]
}

/** Only what differs from the key's previous projection travels, so that a delta costs the same in a long answer. */
interface ProjectionChange {
  count: number
  changed: readonly (readonly [index: number, block: ProjectedBlock])[]
}

type ParseRequest = { type: "parse"; id: number; text: string; isDraft: boolean }
export type ProjectRequest = { type: "project"; id: number; key: string; text: string; live: boolean }
export type HighlightRequest = {
  type: "highlight"
  id: number
  key: string
  text: string
  language: string
  complete: boolean
}
export type Question = ParseRequest | ProjectRequest | HighlightRequest
export type WorkerRequest = Question | { type: "dispose"; key: string }

export type WorkerAnswer = { id: number } & (
  | ({ type: "parse" } & Conversion)
  | ({ type: "project" } & ProjectionChange)
  | ({ type: "highlight" } & Highlighting)
  | { type: "error"; message: string }
  | { type: "superseded" }
  /** No answer yet, but the worker is alive. */
  | { type: "progress" }
)

export const completedProjection = (text: string): MarkdownProjection => ({
  text,
  blocks: [{ mode: "full", raw: text, src: text }]
})

/** `startsWith` compares character by character; equality compares memory, which shows at 200 kB. */
export const continues = (text: string, start: string) => text.slice(0, start.length) === start
