/** True for keys that an input method uses to confirm or cancel a candidate; shortcuts must ignore them. */
export const isComposing = (event: KeyboardEvent) =>
  event.isComposing || event.key === "Process" || event.keyCode === 229

/** Returns the key's name in lower case or, under a non-Latin layout, the letter or digit of its position. */
export function latinKey({ key, code }: KeyboardEvent) {
  const position = /^[ -~]+$/.test(key) ? undefined : /^(?:Key|Digit)(.)$/.exec(code)?.[1]
  return (position ?? key).toLowerCase()
}
