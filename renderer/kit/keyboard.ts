/** Whoever cancels a word in an input method often presses Escape once too often. */
const CANCEL_MS = 1000
let cancelledAt = -Infinity
addEventListener("keydown", recordCancel, true)

function recordCancel(event: KeyboardEvent) {
  if (event.code === "Escape" && belongsToInputMethod(event)) cancelledAt = event.timeStamp
}

const belongsToInputMethod = (event: KeyboardEvent) =>
  event.isComposing || event.key === "Process" || event.keyCode === 229

/** True for keys that are meant for an input method, to confirm or cancel a candidate. Shortcuts must ignore them. */
export const isComposing = (event: KeyboardEvent) =>
  belongsToInputMethod(event) || (event.key === "Escape" && event.timeStamp - cancelledAt < CANCEL_MS)

/** Returns the key's name in lower case or, under a non-Latin layout, the letter or digit of its position. */
export function latinKey({ key, code }: KeyboardEvent) {
  const position = /^[ -~]+$/.test(key) ? undefined : /^(?:Key|Digit)(.)$/.exec(code)?.[1]
  return (position ?? key).toLowerCase()
}
