// Marks crossed-out text, and writes it as Markdown does.

/** Stands around crossed-out text until its line is complete, because programs split words into runs. */
export const CROSSED_OUT = "\u{f0003}"

export const crossOut = (text: string) => (/\S/.test(text) ? CROSSED_OUT + text + CROSSED_OUT : text)

export const joinCrossedOut = (text: string) => text.replaceAll(CROSSED_OUT + CROSSED_OUT, "")

export const writeCrossedOut = (text: string) => joinCrossedOut(text).replaceAll(CROSSED_OUT, "~~")

/** Every second piece is crossed out. */
export const splitCrossedOut = (text: string) => joinCrossedOut(text).split(CROSSED_OUT)
