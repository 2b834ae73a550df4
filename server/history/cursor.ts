// Cursors for paging: a client sends one back to get the next page.

import { Option, Schema } from "effect"

/** `decode` returns undefined for a malformed cursor. */
export function cursorOf<Place>(place: Schema.Codec<Place, unknown>) {
  const Cursor = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(place)))
  const decode = Schema.decodeOption(Cursor)
  return {
    encode: Schema.encodeSync(Cursor),
    decode: (text: string): Place | undefined => Option.getOrUndefined(decode(text))
  }
}

const Cursor = Schema.Struct({ id: Schema.String, time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)) })
export type Cursor = typeof Cursor.Type

/** Points at a message or a session. The next page has those that are older. */
export const { encode: encodeCursor, decode: decodeCursor } = cursorOf(Cursor)
