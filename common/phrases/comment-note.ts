// The opening words of the user's comments on files when they are sent as text, in a prompt or after the arguments of a
// command.

export const COMMENT_OPENING = "The user made the following comment regarding "
/** Introduces the commented text if the file has changed since. */
export const FORMER_TEXT_OPENING = "The user selected the following text, which is no longer in "

const NOTE_START = new RegExp(`\n\n(?=${COMMENT_OPENING}|${FORMER_TEXT_OPENING})`)

/** Separates the typed text from the comments after it. */
export function splitNotes(text: string) {
  const [typed = "", ...notes] = `\n\n${text}`.split(NOTE_START)
  return { typed: typed.trim(), notes }
}
