// The names and the message format that editors and the collaboration server share.

/** Followed by the id of the file. */
export const DOCUMENT_PREFIX = "lambrek:latex-file:"
/** The shared document has only this member, with the whole text of the file. */
export const SHARED_TEXT = "codemirror"
/** The `type` of the JSON message with an acknowledgement. */
export const ACKNOWLEDGEMENT_TYPE = "lambrek:persistence"

/** `content_hash` is the hexadecimal SHA-256 of the stored text in UTF-8. */
export type Acknowledgement = { ok: true; content_hash: string } | { ok: false; error: string }
