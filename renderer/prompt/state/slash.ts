/**
 * Returns the word behind the slash at the start of a text. Chinese input methods write "、" or "／" for this key, which
 * are punctuation unless a Latin word follows.
 */
export function slashWord(text: string) {
  const [, word, latinWord] = /^(?:\/(\S*)|[、／]([a-z][!-~]*))(?!\S)/i.exec(text) ?? []
  return word ?? latinWord
}
