import { Schema } from "effect"

/** A shell of the machine. One that is not `acceptable` serves terminals, but not the agent's commands. */
export const ShellItem = Schema.Struct({
  path: Schema.String,
  name: Schema.String,
  acceptable: Schema.Boolean
}).annotate({
  identifier: "ShellItem"
})
export type ShellItem = typeof ShellItem.Type
