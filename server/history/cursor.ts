// A place in a list, as clients hand it back to go on from there.

import { Option, Schema } from "effect"
import { MessageID } from "#common/identifier-schema.ts"

/** `decode` gives nothing when the text is no such cursor. */
export function cursorOf<Place>(place: Schema.Codec<Place, unknown>) {
  const Cursor = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(place)))
  const decode = Schema.decodeOption(Cursor)
  return {
    encode: Schema.encodeSync(Cursor),
    decode: (text: string): Place | undefined => Option.getOrUndefined(decode(text))
  }
}

/** A place in a conversation; the page before it comes next. */
export const { encode: encodeCursor, decode: decodeCursor } = cursorOf(
  Schema.Struct({ id: MessageID, time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)) })
)
