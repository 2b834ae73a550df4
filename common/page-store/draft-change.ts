// Merges the changes of two windows to the same unsent prompt.

import { isRecord, parseJson, sameJSON } from "#common/json.ts"
import { applyStoreChange, type StoreChange } from "#common/page-store/store-change.ts"

interface Draft {
  prompt: unknown[]
  mode?: unknown
  cursor?: unknown
  displaced?: unknown
}

/**
 * Like `applyStoreChange`, but never mixes two texts. If both windows have changed the text, the new change wins, and
 * the stored text is moved to `displaced`, from where a page adds it to the history.
 */
export function applyDraftChange(storedText: string | null, change: StoreChange) {
  const merged = applyStoreChange(storedText, change)
  if (storedText === null || storedText === change.base) return merged
  const [result, base, mine, theirs] = [merged, change.base, change.next, storedText].map(parseJson)
  if (!isDraft(result) || !isDraft(base) || !isDraft(mine) || !isDraft(theirs)) return merged

  const isConflict = !isSameText(mine, base) && !isSameText(theirs, base) && !isSameText(mine, theirs)
  const { prompt, mode, cursor } = isSameText(mine, base) || (isConflict && !hasText(mine)) ? theirs : mine
  const displaced = Array.isArray(result.displaced) ? result.displaced : []
  const isReplaced = isConflict && hasText(mine) && hasText(theirs)
  return JSON.stringify({
    ...result,
    prompt,
    mode,
    cursor,
    ...(isReplaced && { displaced: [...displaced, theirs.prompt] })
  })
}

const isDraft = (value: unknown): value is Draft => isRecord(value) && Array.isArray(value["prompt"])

const isSameText = (a: Draft, b: Draft) => sameJSON(writtenIn(a), writtenIn(b))

/** Storing an attachment gives its bytes another id, which is no change by the user. */
const writtenIn = ({ prompt, mode }: Draft) => [
  prompt.map((part) => (isRecord(part) ? { ...part, blob: undefined } : part)),
  mode
]

/** Attachments count as text too. */
const hasText = ({ prompt }: Draft) => prompt.some((part) => isRecord(part) && part["content"] !== "")
