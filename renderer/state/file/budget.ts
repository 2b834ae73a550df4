import type { FileContent } from "#common/records/file.ts"

const MAX_FILE_CONTENT_ENTRIES = 60
const MAX_FILE_CONTENT_BYTES = 32 * 1024 * 1024

/** The cached content of one file. Identified by the object, because two open projects may both have a README.md. */
export interface CachedContent {
  readonly bytes: number
  readonly evict: () => void
}

export type ContentBudget = ReturnType<typeof createContentBudget>

/** Limits the file contents in memory. Evicts the least recently used first. */
export function createContentBudget(maxEntries = MAX_FILE_CONTENT_ENTRIES, maxBytes = MAX_FILE_CONTENT_BYTES) {
  const cachedContents = new Set<CachedContent>()
  let bytes = 0

  /** Never evicts the added content itself, even if it exceeds the limit alone. */
  function add(content: CachedContent) {
    cachedContents.add(content)
    bytes += content.bytes
    for (const oldest of cachedContents) {
      if (oldest === content || (cachedContents.size <= maxEntries && bytes <= maxBytes)) return
      remove(oldest)
      oldest.evict()
    }
  }

  function touch(content: CachedContent) {
    if (cachedContents.delete(content)) cachedContents.add(content)
  }

  function remove(content: CachedContent) {
    if (cachedContents.delete(content)) bytes -= content.bytes
  }

  return { add, touch, remove }
}

export const pageContentBudget = createContentBudget()

export function approxBytes({ content, diff = "", patch }: FileContent) {
  const lines = patch?.hunks.flatMap((hunk) => hunk.lines) ?? []
  return 2 * lines.reduce((length, line) => length + line.length, content.length + diff.length)
}
