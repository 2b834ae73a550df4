// The editor's mode and open list. A pure function computes each next state, and the commands to run.

import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import type { DragKind } from "#renderer/prompt/attachment/attachments.ts"
import { withOffsets } from "#renderer/prompt/editor/prompt-editor-store.ts"
import type { PromptInputSuggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import { isImage, promptLength, type PromptMode, promptText } from "#renderer/prompt/state/parts.ts"
import type { PromptRecord } from "#renderer/prompt/state/prompt-state.ts"
import { slashWord } from "#renderer/prompt/state/slash.ts"

export interface PromptInputState {
  mode: PromptMode
  popover: { type: "closed" } | OpenList
  drag: DragKind | undefined
  /** The key of the comment whose card is highlighted. */
  activeContextID: string | undefined
}

/** The query of "command-menu" has a field of its own. The other queries are part of the prompt. */
interface OpenList {
  type: "context" | "command-inline" | "command-menu"
  query: string
  activeID?: string | undefined
}

interface KeyDown {
  type: "key.down"
  /** The key in lower case. Keys of an input method are never reported. */
  key: string
  /** Ctrl without any other modifier. */
  ctrl: boolean
  ids: readonly string[]
}

export type PromptInputEvent =
  | KeyDown
  | { type: "input.changed" | "commands.open" | "context.open" | "popover.close" | "mode.shell" | "mode.normal" }
  | { type: "popover.query"; value: string }
  | { type: "popover.results"; ids: readonly string[] }
  | { type: "popover.active" | "context.active"; id: string }
  | { type: "popover.select"; item: PromptInputSuggestion }
  | { type: "drag.enter"; kind: DragKind }
  | { type: "drag.leave" }

export type PromptInputCommand =
  | { type: "draft.setText" | "draft.prependText" | "draft.addText"; value: string }
  | { type: "draft.allowMessage" }
  | { type: "mention.add"; item: PromptInputSuggestion }
  | { type: "suggestion.select"; id: string }
  | { type: "focus.editor" }

interface PromptInputResult {
  state: PromptInputState
  commands: readonly PromptInputCommand[]
  /** Whether the event was a key that has been handled. */
  handled: boolean
}

const closed = { type: "closed" } as const
const focusCommand = { type: "focus.editor" } as const

export const initialState: PromptInputState = {
  mode: "normal",
  popover: closed,
  drag: undefined,
  activeContextID: undefined
}

/** In the classic design, "@" also works within a word, and "!" before existing text starts a shell command. */
export function transitionPromptInput(
  state: PromptInputState,
  event: PromptInputEvent,
  record: Readonly<PromptRecord>,
  classic = false
): PromptInputResult {
  const { popover } = state
  const withList = (change: Partial<OpenList>) =>
    result(popover.type === "closed" ? state : { ...state, popover: { ...popover, ...change } })

  switch (event.type) {
    case "input.changed":
      return handleInput(state, record, classic)
    case "key.down":
      if (classic && event.key === "!" && record.cursor === 0 && state.mode === "normal" && !isMenu(popover))
        return result({ ...state, mode: "shell", popover: closed }, [], true)
      return popover.type === "closed"
        ? handleKeyWithoutList(state, event, record)
        : handleKeyInList(state, popover, event)
    case "commands.open":
      return openCommands(state, record)
    case "context.open":
      return openContext(state, record)
    case "popover.query":
      return withList({ query: event.value, activeID: undefined })
    case "popover.results":
      return withList({ activeID: event.ids.find((id) => id === activeSuggestionID(state)) ?? event.ids[0] })
    case "popover.active":
      return withList({ activeID: event.id })
    case "popover.close":
      return result({ ...state, popover: closed })
    case "popover.select":
      return result({ ...state, popover: closed }, [selectionCommand(state, event.item), focusCommand])
    case "mode.shell":
      return result({ ...state, mode: "shell", popover: closed })
    case "mode.normal":
      return result({ ...state, mode: "normal" })
    case "drag.enter":
      return result({ ...state, drag: event.kind })
    case "drag.leave":
      return result({ ...state, drag: undefined })
    case "context.active":
      return result({ ...state, activeContextID: state.activeContextID === event.id ? undefined : event.id })
  }
}

export const activeSuggestionID = ({ popover }: PromptInputState) =>
  popover.type === "closed" ? undefined : popover.activeID

/**
 * Returns the "@" before the caret and the text behind it. Ignores the "@" of mail addresses and finished mentions. The
 * query ends at Chinese punctuation as well as at spaces, so that Enter doesn't choose from the list after an "@" that
 * was no mention.
 */
export function mentionQuery(record: Readonly<PromptRecord>, withinWords = false) {
  // Chinese input methods can write "＠".
  const before = textBeforeCaret(record).replaceAll("＠", "@")
  const start = before.lastIndexOf("@")
  const query = before.slice(start + 1)
  if (start < 0 || /[\s，。；！？]/.test(query)) return undefined
  const word = before.slice(0, start)
  const isAddress = /\w$/.test(word) && /^[\w-]+\./.test(query)
  if (isAddress || (!withinWords && !endsAtWordBoundary(word))) return undefined
  const parts = withOffsets(record.prompt)
  const isInText = parts.some((part) => part.type === "text" && part.start <= start && before.length <= part.end)
  return isInText ? { start, query } : undefined
}

function handleInput(state: PromptInputState, record: Readonly<PromptRecord>, classic: boolean) {
  const text = promptText(record.prompt)
  if (state.mode === "shell" && record.mayBeMessage && CHINESE_AFTER_WORD.test(text))
    return result({ ...state, mode: "normal", popover: closed }, [{ type: "draft.setText", value: `！${text}` }])
  // Shell commands may start with "/" or contain "@", and Enter must run them.
  if (state.mode === "shell") return result({ ...state, popover: closed })
  const shellState = { ...state, mode: "shell", popover: closed } as const
  if (text === "!") return result(shellState, [{ type: "draft.setText", value: "" }])
  const program = programAtStart(text, record.cursor)
  if (program) return result(shellState, [{ type: "draft.setText", value: program }, { type: "draft.allowMessage" }])
  const mention = mentionQuery(record, classic)
  if (mention) return result({ ...state, popover: { type: "context", query: mention.query } })
  const query = slashWord(text)
  if (query === text.slice(1)) return result({ ...state, popover: { type: "command-inline", query } })
  return result(isMenu(state.popover) ? state : { ...state, popover: closed })
}

/**
 * Chinese input methods write "！" for "!". Messages start with it as well ("！！注意"), so it only starts a shell command
 * once the name of a program was typed behind it.
 */
const programAtStart = (text: string, cursor = text.length) =>
  cursor === text.length ? /^！([a-z]+)$/.exec(text)?.[1] : undefined

/** Matches "ppt 里的数字不对", which is a message, and not "grep 降温 a.md" with an option: "grep -n 降温 a.md". */
const CHINESE_AFTER_WORD = /^[\w.+-]+\s*[\p{sc=Han}\u3000-\u303f\uff00-\uffef“”‘’]/u

function openCommands(state: PromptInputState, { prompt, context }: Readonly<PromptRecord>) {
  const isPopulated = promptText(prompt).trim() || prompt.some(isImage) || context.items.length > 0
  if (isPopulated) return result({ ...state, popover: { type: "command-menu", query: "" } })
  const popover = { type: "command-inline", query: "" } as const
  return result({ ...state, popover }, [{ type: "draft.setText", value: "/" }, focusCommand])
}

function openContext(state: PromptInputState, record: Readonly<PromptRecord>) {
  const value = endsAtWordBoundary(textBeforeCaret(record)) ? "@" : " @"
  return result({ ...state, popover: { type: "context", query: "" } }, [focusCommand, { type: "draft.addText", value }])
}

function selectionCommand({ popover }: PromptInputState, item: PromptInputSuggestion): PromptInputCommand {
  if (item.kind !== "command") return { type: "mention.add", item }
  return { type: isMenu(popover) ? "draft.prependText" : "draft.setText", value: `${item.label} ` }
}

function handleKeyWithoutList(state: PromptInputState, { key }: KeyDown, { prompt }: Readonly<PromptRecord>) {
  const leavesShell = state.mode === "shell" && (key === "escape" || (key === "backspace" && !promptLength(prompt)))
  return leavesShell ? result({ ...state, mode: "normal" }, [], true) : result(state)
}

function handleKeyInList(state: PromptInputState, list: OpenList, { key, ctrl, ids }: KeyDown) {
  if (key === "escape" || (ctrl && key === "g")) return result({ ...state, popover: closed }, [focusCommand], true)
  if (key === "tab" || key === "enter")
    return result(state, list.activeID ? [{ type: "suggestion.select", id: list.activeID }] : [], true)
  const step = key === "arrowdown" || (ctrl && key === "n") ? 1 : key === "arrowup" || (ctrl && key === "p") ? -1 : 0
  if (step === 0) return result(state)
  const index = ids.findIndex((id) => id === list.activeID)
  const activeID = adjacentItem(ids, index, step)
  return result({ ...state, popover: { ...list, activeID } }, [], true)
}

const isMenu = ({ type }: PromptInputState["popover"]) => type === "command-menu"

const textBeforeCaret = ({ prompt, cursor }: Readonly<PromptRecord>) => promptText(prompt).slice(0, cursor)

/** Chinese has no spaces between words, so each of its characters and punctuation marks ends a word. */
const endsAtWordBoundary = (text: string) => /(^|[\s\p{sc=Han}\u3000-\u303f\uff00-\uffef“”])$/u.test(text.slice(-2))

const result = (
  state: PromptInputState,
  commands: readonly PromptInputCommand[] = [],
  handled = false
): PromptInputResult => ({ state, commands, handled })
