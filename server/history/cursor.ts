// A place in a conversation, as clients hand it back to get the page before it.

import { Option, Schema } from "effect"
import { MessageID } from "#common/identifier-schema.ts"

const Cursor = Schema.StringFromBase64Url.pipe(
  Schema.decodeTo(
    Schema.fromJsonString(Schema.Struct({ id: MessageID, time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)) }))
  )
)
export type Cursor = typeof Cursor.Type

export const encodeCursor = Schema.encodeSync(Cursor)

/** Nothing when the text is no cursor. */
export const decodeCursor = (text: string): Cursor | undefined =>
  Option.getOrUndefined(Schema.decodeOption(Cursor)(text))
