/** Clients read on from an offset, which can't be larger than this. */
export const MAX_CHARACTERS = 10_000_000

/** Why the text of a document can't be read. */
export type DocumentFlaw =
  | "locked"
  /** A PDF whose pages are only pictures. */
  | "scan"
  | "noText"
  | "damaged"
  /** A format from before 2007 that the readers don't understand. */
  | "legacy"
  | "unpacked"
  /** More than `MAX_CHARACTERS`. */
  | "tooLong"
  /** Reading it needs too much memory. */
  | "tooMuch"
  | "timeout"
  | "unreadable"

export class DocumentFailure extends Error {
  readonly flaw: DocumentFlaw

  constructor(flaw: DocumentFlaw, cause?: unknown) {
    super(`No text could be read: ${flaw}`, { cause })
    this.flaw = flaw
  }
}
