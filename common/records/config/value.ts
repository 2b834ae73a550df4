// Building blocks of the configuration's schemas.

import { Schema } from "effect"

export const text = Schema.String
export const texts = Schema.Array(text)
export const textMap = Schema.Record(text, text)
export const positiveInt = Schema.Int.check(Schema.isGreaterThan(0))

/** An optional member. The description appears in the API's documentation. */
export function optional<Value extends Schema.Top>(value: Value, description?: string) {
  const member = Schema.optionalKey(value)
  return description === undefined ? member : member.annotateKey({ description })
}

/** An object that may have other members as well. */
export const openStruct = <const Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.StructWithRest(Schema.Struct(fields), [Schema.Record(text, Schema.Unknown)])
