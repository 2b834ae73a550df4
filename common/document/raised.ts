// Writes raised and lowered characters in one line, as LaTeX does, so that "126³" can't be read as 1263.

export const raise = (text: string) => mark("^", text)
export const lower = (text: string) => mark("_", text)

/** Closes the mark before a digit that stands on the line again, which would seem to belong to it: "^{1}126". */
export const closeMark = (marked: string, next: string) =>
  /^.\d$/.test(marked) && next !== "" ? `${marked[0]}{${marked[1]}}` : marked

/** Blanks stay outside of the mark. */
const mark = (sign: string, text: string) =>
  text.replace(/\S(.*\S)?/su, (marked) => sign + (/^.$/su.test(marked) ? marked : `{${marked}}`))
