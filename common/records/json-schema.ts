import { Schema, SchemaGetter } from "effect"
import { isRecord, type JsonRecord as PlainRecord } from "#common/json.ts"

/** Encoded like JSON.stringify does: undefined members are dropped, and dates become texts. */
export const JsonRecord = Schema.declare(isRecord, {
  expected: "record",
  toCodecJson: () =>
    Schema.link<Readonly<Record<string, unknown>>>()(Schema.Record(Schema.String, Schema.Json), {
      decode: SchemaGetter.transform((record) => record),
      encode: SchemaGetter.transform((record) => JSON.parse(JSON.stringify(record)))
    })
})
export type JsonRecord = PlainRecord
