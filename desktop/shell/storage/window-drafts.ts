// The unsent prompts as the windows see them. Where two write in one conversation, the second keeps its text beside the
// first one's, so that each finds its own again after a crash.

import { isRecord, parseJson } from "#common/json.ts"
import type { DraftStore } from "./drafts.ts"

export function createWindowDrafts(store: DraftStore) {
  /** By key, the windows that know the text that lies there, and may write over it. */
  const readers = new Map<string, Set<string>>()

  function textsBeside(key: string) {
    const texts = parseJson(store.get(besideKey(key)) ?? "{}")
    return isRecord(texts) ? texts : {}
  }

  function keepBeside(key: string, texts: Record<string, unknown>) {
    store.set(besideKey(key), Object.keys(texts).length > 0 ? JSON.stringify(texts) : null)
  }

  function get(key: string, window: string) {
    const own = textsBeside(key)[window]
    if (own !== undefined) return JSON.stringify(own)
    readers.set(key, new Set(readers.get(key)).add(window))
    return store.get(key)
  }

  function set(key: string, value: string, window: string) {
    const { [window]: own, ...others } = textsBeside(key)
    if (!readers.get(key)?.has(window) && hasText(store.get(key)))
      return keepBeside(key, hasText(value) ? { ...others, [window]: parseJson(value) } : others)

    // The place of a text that was sent is free for the next, whose window may have been closed.
    const [next] = hasText(value) ? [] : Object.keys(others)
    store.set(key, next === undefined ? value : JSON.stringify(others[next]))
    readers.set(key, new Set([next ?? window]))
    if (next !== undefined) delete others[next]
    if (own !== undefined || next !== undefined) keepBeside(key, others)
  }

  function remove(key: string) {
    readers.delete(key)
    for (const each of [key, besideKey(key)]) store.set(each, null)
  }

  return { ...store, get, set, remove }
}

const besideKey = (key: string) => `${key}@`

/** Or an attachment. What is stored under other keys is no prompt, and has none. */
function hasText(stored: string | null) {
  const record = parseJson(stored ?? "")
  const prompt = isRecord(record) && Array.isArray(record["prompt"]) ? record["prompt"] : []
  return prompt.some((part) => isRecord(part) && part["content"] !== "")
}
