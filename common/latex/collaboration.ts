// The names and the one message on which editors and the collaboration server agree.

/** Followed by the file's id. */
export const DOCUMENT_PREFIX = "lambrek:latex-file:"
/** The document's only member. It holds the file's whole text. */
export const SHARED_TEXT = "codemirror"
/** The `type` of the stateless JSON message that carries an acknowledgement. */
export const ACKNOWLEDGEMENT_TYPE = "lambrek:persistence"

/** `content_hash` is the hexadecimal SHA-256 of the stored text in UTF-8. */
export type Acknowledgement = { ok: true; content_hash: string } | { ok: false; error: string }
