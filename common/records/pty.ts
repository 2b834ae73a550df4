import { Schema } from "effect"
import { PtyID } from "#common/records/identifier-schema.ts"

const text = Schema.String
const optional = Schema.optionalKey
/** The system stores the size of a terminal in 16 bits. */
const Extent = Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65_535 }))

/** A shell or another program in a pseudo-terminal. */
export const Pty = Schema.Struct({
  id: PtyID,
  title: text,
  command: text,
  args: Schema.Array(text),
  cwd: text,
  status: Schema.Literals(["running", "exited"]),
  pid: Schema.Natural,
  exitCode: optional(Schema.Natural)
}).annotate({ identifier: "Pty" })
export type Pty = typeof Pty.Type

export const PtyCreateInput = Schema.Struct({
  command: optional(text),
  args: optional(Schema.Array(text)),
  cwd: optional(text),
  title: optional(text),
  env: optional(Schema.Record(text, text))
})
export type PtyCreateInput = typeof PtyCreateInput.Type

export const PtyUpdateInput = Schema.Struct({
  title: optional(text),
  size: optional(Schema.Struct({ rows: Extent, cols: Extent }))
})
export type PtyUpdateInput = typeof PtyUpdateInput.Type
