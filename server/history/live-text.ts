// Texts in the making. The database is a little behind them; readers are not.

const growing = new Map<string, string>()

/** `key` is the identifier of a part, or what else names the text in all conversations. */
export const grow = (key: string, text: string) => void growing.set(key, text)

/** To be called when all of the text has been stored. */
export const stored = (key: string) => void growing.delete(key)

/**
 * Makes what was read of a text what it is. To be called before the reading: a text that grows meanwhile may be stored
 * by then, and is longer there.
 */
export function asTheyAre() {
  const texts = new Map(growing)
  return <Item extends object>(key: string, item: Item): Item => {
    const text = texts.get(key)
    return text !== undefined && "text" in item && text.length > String(item.text).length ? { ...item, text } : item
  }
}
