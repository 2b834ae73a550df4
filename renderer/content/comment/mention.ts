// Mentions files in a comment with "@".

export type MentionSource = (query: string) => Promise<readonly string[]>

export interface MentionQuery {
  query: string
  /** Position of the "@". */
  start: number
  end: number
}

/**
 * Returns the mention at the caret. Chinese has no space around a word, so an "@" counts after any character, and a mark
 * ends its name.
 */
export function mentionAt(text: string, caret: number): MentionQuery | undefined {
  const match = /[@＠]([^\s@＠，。；！？]*)$/.exec(text.slice(0, caret))
  return match ? { query: match[1]!, start: match.index, end: caret } : undefined
}

export function insertMention(text: string, { start, end }: MentionQuery, path: string) {
  const isPlain = mentionedPaths(`@${path}`)[0] === path
  const before = `${text.slice(0, start)}@${isPlain ? path : `"${path}"`} `
  return { text: before + text.slice(end), caret: before.length }
}

/**
 * A path with spaces is quoted. Any other ends after the file's extension, as chapters have names like "一、绪论.tex".
 * Without an extension, Chinese punctuation ends it too.
 */
const MENTION = /(?<![\w.@])@(?:"([^"\n]+)"|([^\s@，。；！？]*?\.[a-z]\w{0,7}(?![\w./\\-])|[^\s，。；：！？、]+))/gi

/** Returns the mentioned paths. The "@" of an email address doesn't start a mention. */
export const mentionedPaths = (comment: string) =>
  Array.from(
    comment.matchAll(MENTION),
    ([, quoted, plain = ""]) => quoted ?? plain.replace(/[.,;:!?)\]"'”’）]+$/, "")
  ).filter(Boolean)
