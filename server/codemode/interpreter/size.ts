// Limits the size of values. If many small allocations exhaust the memory, only the script's thread ends. A single
// allocation that is too large ends the whole process, so scripts must not cause one.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

/** Applies to strings, and to all data that enters or leaves a script at once. */
export const maxTextLength = 2 ** 24
export const maxItems = 2 ** 22
const maxKeys = 2 ** 20

export function checkTextLength(length: number, label: string, node?: Node, max = maxTextLength) {
  if (length > max) throw tooLarge(`${label} exceeds the maximum text length of ${max}.`, node)
}

/**
 * Applies to all arguments of a tool call. The limit is lower, because the server holds the arguments of many calls.
 */
export const maxArgumentLength = 2 ** 20

/** For arrays and all other collections. */
export function checkItemCount(count: number, label: string, node?: Node) {
  if (count > maxItems) throw tooLarge(`${label} exceeds the maximum size of ${maxItems} items.`, node)
}

export function checkKeyCount(count: number, node?: Node) {
  if (count > maxKeys) throw tooLarge(`An object can have at most ${maxKeys} keys.`, node)
}

const tooLarge = (message: string, node?: Node) => new InterpreterRuntimeError(message, node, "InvalidDataValue")

export function joinTexts(texts: readonly string[], separator: string, label: string, node?: Node) {
  let length = separator.length * texts.length
  for (const text of texts) length += text.length
  checkTextLength(length, label, node)
  return texts.join(separator)
}
