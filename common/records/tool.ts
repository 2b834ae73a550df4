import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"

/** A tool as it is offered to a model. `parameters` is a JSON Schema. */
export const ToolListItem = Schema.Struct({
  id: Schema.String,
  description: Schema.String,
  parameters: JsonRecord
}).annotate({ identifier: "ToolListItem" })
export type ToolListItem = typeof ToolListItem.Type
