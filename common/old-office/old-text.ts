/** Contains marks for crossed-out, raised and lowered text. */
export interface OldDocument {
  /** Each line is a paragraph or a table row. Each cell of a row ends with a tab. */
  body: string
  textBoxes: string
  footnotes: string
  endnotes: string
  comments: string
}
