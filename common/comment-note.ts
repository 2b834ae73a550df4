// How the user's comments on files begin where they stand as text: in a prompt, or behind a command's arguments.

export const COMMENT_OPENING = "The user made the following comment regarding "
/** Stands behind a comment on a text that has changed since. */
export const FORMER_TEXT_OPENING = "The user selected the following text, which is no longer in "

const NOTES = new RegExp(`\n\n(?=${COMMENT_OPENING}|${FORMER_TEXT_OPENING})`)

/** What the user typed, and the notes that her comments have become. */
export function splitNotes(text: string) {
  const [typed = "", ...notes] = `\n\n${text}`.split(NOTES)
  return { typed: typed.trim(), notes }
}
