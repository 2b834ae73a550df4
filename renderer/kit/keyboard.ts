/** A key that an input method uses, to confirm or cancel a candidate, is nobody else's. */
export const isComposing = (event: KeyboardEvent) =>
  event.isComposing || event.key === "Process" || event.keyCode === 229

/** The key's name in lower case. Under a non-Latin layout, the letter or digit that its position stands for. */
export function latinKey({ key, code }: KeyboardEvent) {
  const position = /^[ -~]+$/.test(key) ? undefined : /^(?:Key|Digit)(.)$/.exec(code)?.[1]
  return (position ?? key).toLowerCase()
}
