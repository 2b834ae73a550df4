// Cursors for paging: a client sends one back to get the next page.

import { Option, Schema } from "effect"
import { MessageID } from "#common/identifier-schema.ts"

/** `decode` returns undefined for a malformed cursor. */
export function cursorOf<Place>(place: Schema.Codec<Place, unknown>) {
  const Cursor = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(place)))
  const decode = Schema.decodeOption(Cursor)
  return {
    encode: Schema.encodeSync(Cursor),
    decode: (text: string): Place | undefined => Option.getOrUndefined(decode(text))
  }
}

/** Points at a message. The next page ends before it, as pages go from new to old. */
export const { encode: encodeCursor, decode: decodeCursor } = cursorOf(
  Schema.Struct({ id: MessageID, time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)) })
)
