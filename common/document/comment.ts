/** Writes a comment in the signs of CriticMarkup, which language models know. */
export const writeComment = (author: string | undefined, text: string) =>
  `{>>${author?.trim() || "?"}: ${text.trim().replace(/\s+/g, " ")}<<}`
