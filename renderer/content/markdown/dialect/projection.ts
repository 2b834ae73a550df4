// Cuts a growing text into blocks, and parses only its end again.

import type { Token } from "marked"
import { fenceLanguage, lexBlocks } from "#renderer/content/markdown/dialect/dialect.ts"
import { heal } from "#renderer/content/markdown/dialect/heal.ts"
import {
  beginsWith,
  completedProjection,
  type MarkdownProjection,
  type ProjectedBlock
} from "#renderer/content/markdown/protocol.ts"

export interface ProjectionState extends MarkdownProjection {
  /** The link definitions so far, keyed by their label in brackets. */
  definitions: ReadonlyMap<string, { line: string; block: number }>
}

const emptyState: ProjectionState = { text: "", blocks: [], definitions: new Map() }

/**
 * A displayed formula may contain blank lines, so its parts look like paragraphs until it closes. This many blocks at
 * the end are searched for its start.
 */
const FORMULA_REACH = 8

export function project(previous: ProjectionState | undefined, source: string, live: boolean): ProjectionState {
  const text = source.includes("\r") ? source.replace(/\r\n?/g, "\n") : source
  const known = previous && beginsWith(text, previous.text) ? previous : undefined
  if (live) return extendProjection(known ?? emptyState, text)
  return known ? finishProjection(extendProjection(known, text)) : { ...emptyState, ...completedProjection(text) }
}

function extendProjection(previous: ProjectionState, text: string): ProjectionState {
  const suffix = text.slice(previous.text.length)
  const tail = previous.blocks.at(-1)
  if (tail?.mode === "code" && !tail.complete && tail.raw.includes("\n") && !closesFence(tail.raw, suffix)) {
    const raw = tail.raw + suffix
    return { ...previous, text, blocks: previous.blocks.with(-1, { ...tail, raw, src: codeSoFar(raw) }) }
  }

  const settled = settledCount(previous.blocks)
  const unsettled = previous.blocks.slice(settled).map((block) => block.raw)
  const pieces = splitBlocks(settled > 0 ? unsettled.join("") + suffix : text)
  const definitions = new Map([...previous.definitions].filter(([, { block }]) => block < settled))
  for (const [index, { token, raw }] of pieces.entries()) {
    const label = token?.type === "def" && `[${token.tag}]`
    if (label && !definitions.has(label)) definitions.set(label, { line: raw.trim(), block: settled + index })
  }

  let blocks = previous.blocks.slice(0, settled)
  if (linesOf(definitions) !== linesOf(previous.definitions)) {
    blocks = blocks.map((block) =>
      block.mode === "code" ? block : reuseIfEqual(block, proseBlock(block.raw, "full", definitions))
    )
  }
  for (const [index, { token, raw }] of pieces.entries()) {
    const last = index === pieces.length - 1
    const block =
      token?.type === "code" ? codeBlock(token, raw, last) : proseBlock(raw, last ? "live" : "full", definitions)
    blocks.push(reuseIfEqual(previous.blocks[blocks.length], block))
  }
  return { text, blocks, definitions }
}

function finishProjection(streamed: ProjectionState): ProjectionState {
  const tail = streamed.blocks.at(-1)
  if (!tail || tail.complete) return streamed
  const finished =
    tail.mode === "code" ? { ...tail, complete: true } : proseBlock(tail.raw, "full", streamed.definitions)
  return { ...streamed, blocks: streamed.blocks.with(-1, finished) }
}

/** Counts the blocks that can't change any more. The last may still join the one before: "2" becomes "2." in a list. */
function settledCount(blocks: readonly ProjectedBlock[]) {
  const reach = Math.max(0, blocks.length - FORMULA_REACH)
  const opener = blocks.slice(reach, -2).findIndex(({ mode, raw }) => mode !== "code" && opensFormula(raw))
  return opener < 0 ? Math.max(0, blocks.length - 2) : reach + opener
}

function opensFormula(raw: string) {
  const delimiters = raw.match(/\$\$/g) ?? []
  return delimiters.length % 2 === 1 || raw.lastIndexOf("\\[") > raw.lastIndexOf("\\]")
}

/** Returns one piece per token. The content of an HTML element stays in the piece that opens it. */
function splitBlocks(text: string): { token: Token | undefined; raw: string }[] {
  const starts: { token: Token; start: number }[] = []
  let depth = 0
  for (const { token, start } of lexBlocks(text)) {
    if (token.type !== "space" && depth === 0) starts.push({ token, start })
    if (token.type !== "html") continue
    for (const [, end] of token.raw.matchAll(/<(\/?)(?:details|div|table|figure|center|blockquote)[\s>]/gi)) {
      depth = Math.max(0, depth + (end ? -1 : 1))
    }
  }
  if (starts.length === 0) return [{ token: undefined, raw: text }]
  return starts.map(({ token, start }, index) => ({ token, raw: text.slice(start, starts[index + 1]?.start) }))
}

function proseBlock(raw: string, mode: "full" | "live", definitions: ProjectionState["definitions"]): ProjectedBlock {
  const folded = definitions.size > 0 ? raw.toLowerCase().replace(/\s+/g, " ") : ""
  const used = [...definitions].flatMap(([label, { line }]) => (folded.includes(label) ? [`${line}\n\n`] : []))
  return { mode, raw, src: used.join("") + (mode === "live" ? heal(raw) : raw) }
}

function codeBlock(token: Token, raw: string, last: boolean): ProjectedBlock {
  const language = fenceLanguage("lang" in token ? token.lang : undefined)
  if (last && isFenceOpen(raw)) return { mode: "code", raw, src: codeSoFar(raw), language }
  return { mode: "code", raw, src: "text" in token ? token.text : "", language, complete: true }
}

const fenceOf = (raw: string) => /^[ \t]{0,3}(`{3,}|~{3,})/.exec(raw)?.[1]

function isFenceOpen(raw: string) {
  const fence = fenceOf(raw)
  if (!fence) return false
  const text = raw.trimEnd()
  const lastBreak = text.lastIndexOf("\n")
  return lastBreak < 0 || !new RegExp(`^ {0,3}${fence}+$`).test(text.slice(lastBreak + 1))
}

/** Whether the suffix may close the fence, so that the lexer has to decide. */
function closesFence(raw: string, suffix: string) {
  const fence = fenceOf(raw) ?? "```"
  return (raw.slice(1 - fence.length) + suffix).includes(fence)
}

/** Returns the code so far, without a last line that may be the start of the closing fence. */
function codeSoFar(raw: string) {
  const first = raw.indexOf("\n")
  const last = raw.lastIndexOf("\n")
  if (first < 0) return ""
  const text = raw.slice(first + 1, /^ {0,3}(`*|~*)$/.test(raw.slice(last + 1)) ? last : undefined)
  const indent = raw.search(/\S/)
  return indent > 0 ? text.replace(new RegExp(`^ {1,${indent}}`, "gm"), "") : text
}

const linesOf = (definitions: ProjectionState["definitions"]) =>
  Array.from(definitions.values(), ({ line }) => line).join("\n")

const reuseIfEqual = (known: ProjectedBlock | undefined, next: ProjectedBlock) =>
  known?.mode === next.mode && known.raw === next.raw && known.src === next.src && known.complete === next.complete
    ? known
    : next
