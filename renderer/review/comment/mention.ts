// Naming a file in a comment with "@".

export type MentionSource = (query: string) => Promise<readonly string[]>

export interface MentionQuery {
  query: string
  /** Of the "@". */
  start: number
  end: number
}

/** Chinese has no space before a word, so an "@" counts wherever it stands. */
export function mentionAt(text: string, caret: number): MentionQuery | undefined {
  const match = /@([^\s@]*)$/.exec(text.slice(0, caret))
  return match ? { query: match[1]!, start: match.index, end: caret } : undefined
}

export function insertMention(text: string, { start, end }: MentionQuery, path: string) {
  const before = `${text.slice(0, start)}@${path} `
  return { text: before + text.slice(end), caret: before.length }
}
