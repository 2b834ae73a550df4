import { Schema } from "effect"

const text = Schema.String
const optional = Schema.optionalKey

const descriptionFields = { description: optional(text), hidden: optional(Schema.Boolean) }

export const ReferenceSource = Schema.Union([
  Schema.Struct({ type: Schema.Literal("local"), path: text, ...descriptionFields }).annotate({
    identifier: "Reference.LocalSource"
  }),
  Schema.Struct({
    type: Schema.Literal("git"),
    repository: text,
    branch: optional(text),
    ...descriptionFields
  }).annotate({
    identifier: "Reference.GitSource"
  })
])
export type ReferenceSource = typeof ReferenceSource.Type

/** A folder outside of the project that the agent may read. If it is copied from a repository, it may not exist yet. */
export const ReferenceInfo = Schema.Struct({
  name: text,
  path: text,
  ...descriptionFields,
  source: ReferenceSource
}).annotate({ identifier: "Reference.Info" })
export type ReferenceInfo = typeof ReferenceInfo.Type
