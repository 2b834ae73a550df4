// The messages between the page and the markdown worker.

/** A text cut into blocks that can be rendered independently. */
export interface MarkdownProjection {
  text: string
  /** A block that hasn't changed since the previous projection is the same object. */
  blocks: readonly ProjectedBlock[]
}

export interface ProjectedBlock {
  /** "full" is finished prose, "live" the unfinished end of a stream. */
  mode: "full" | "live" | "code"
  /** The block's part of the text, with the blank lines that follow it. */
  raw: string
  /** The text to render: code without its fences, or prose (healed if live) after the link definitions that it uses. */
  src: string
  language?: string | undefined
  /** Set for code whose fence is closed. */
  complete?: boolean | undefined
}

export type HighlightToken = readonly [text: string, style: string]

/** Returns code without colors, cut like highlighted code: a line break is a token of its own. */
export const toPlainTokens = (code: string): HighlightToken[] =>
  code.split(/(\n)/).flatMap((text) => (text ? [[text, ""] as const] : []))

export interface Conversion {
  /** Not sanitized. A formula is an empty `span` whose `data-formula` names its entry in `formulas`. */
  html: string
  /** KaTeX's own HTML. Its layout needs inline styles, which the sanitizer removes from the model's HTML. */
  formulas: Readonly<Record<string, string>>
}

export interface Highlighting {
  /** The language that was used: "text" if the highlighter doesn't know the requested one. */
  language: string
  /** Whether `stable` replaces the tokens sent so far instead of extending them. */
  reset: boolean
  stable: readonly HighlightToken[]
  /** The last line, which may still change. */
  unstable: readonly HighlightToken[]
}

/** Contains only what differs from the key's previous projection, so that a delta costs the same in a long answer. */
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
export type WorkerQuestion = ParseRequest | ProjectRequest | HighlightRequest
export type WorkerRequest = WorkerQuestion | { type: "dispose"; key: string }

export type WorkerAnswer = { id: number } & (
  | ({ type: "parse" } & Conversion)
  | ({ type: "project" } & ProjectionChange)
  | ({ type: "highlight" } & Highlighting)
  | { type: "error"; message: string }
  | { type: "superseded" }
  /** The request is still running, and the worker is alive. */
  | { type: "progress" }
)

export const completedProjection = (text: string): MarkdownProjection => ({
  text,
  blocks: [{ mode: "full", raw: text, src: text }]
})

/** Whether the text begins with `start`. Comparing whole strings is much faster than `startsWith` at 200 kB. */
export const beginsWith = (text: string, start: string) => text.slice(0, start.length) === start
