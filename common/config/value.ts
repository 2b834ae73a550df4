// The kinds of values of which the configuration's schemas are made.

import { Schema } from "effect"

export const text = Schema.String
export const texts = Schema.Array(text)
export const textMap = Schema.Record(text, text)
export const positive = Schema.Int.check(Schema.isGreaterThan(0))

/** A member that may be absent, with what the API's description says of it. */
export function optional<Value extends Schema.Top>(value: Value, description?: string) {
  const member = Schema.optionalKey(value)
  return description === undefined ? member : member.annotateKey({ description })
}

/** An object that may have members beyond the ones named here. */
export const open = <const Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.StructWithRest(Schema.Struct(fields), [Schema.Record(text, Schema.Unknown)])
