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
  const isPlain = mentionedPaths(`@${path}`)[0] === path
  const before = `${text.slice(0, start)}@${isPlain ? path : `"${path}"`} `
  return { text: before + text.slice(end), caret: before.length }
}

/**
 * A name with spaces stands in quotes. Another one ends behind the file's extension: chapters are called "一、绪论.tex".
 * Without one, Chinese punctuation ends it too.
 */
const MENTION = /(?<![\w.@])@(?:"([^"\n]+)"|([^\s@，。；！？]*?\.[a-z]\w{0,7}(?![\w./\\-])|[^\s，。；：！？、]+))/gi

/** The "@" of a mail address begins none. */
export const mentionedPaths = (comment: string) =>
  Array.from(
    comment.matchAll(MENTION),
    ([, quoted, plain = ""]) => quoted ?? plain.replace(/[.,;:!?)\]"'”’）]+$/, "")
  ).filter(Boolean)
