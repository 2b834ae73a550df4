/** A key that an input method uses, to confirm or cancel a candidate, is nobody else's. */
export const isComposing = (event: KeyboardEvent) =>
  event.isComposing || event.key === "Process" || event.keyCode === 229
