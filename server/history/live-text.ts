// Holds texts that a model is still writing. The database gets them with a delay, so readers combine both.

const liveTexts = new Map<string, string>()

/** `key` identifies the text across all conversations, such as the identifier of its part. */
export const rememberText = (key: string, text: string) => void liveTexts.set(key, text)

/** Call this once the complete text is in the database. */
export const forgetText = (key: string) => void liveTexts.delete(key)

/**
 * Returns a function that brings a text from the database up to date. Call this before the database is read: a text
 * that is completed meanwhile is gone from memory, but then the stored one is longer and is kept.
 */
export function captureLiveTexts() {
  const texts = new Map(liveTexts)
  return <Item extends object>(key: string, item: Item): Item => {
    const text = texts.get(key)
    return text !== undefined && "text" in item && text.length > String(item.text).length ? { ...item, text } : item
  }
}
