import { Schema } from "effect"

/** An installed shell. One that is not `acceptable` can be used in terminals, but not for the agent's commands. */
export const ShellItem = Schema.Struct({
  path: Schema.String,
  name: Schema.String,
  acceptable: Schema.Boolean
}).annotate({
  identifier: "ShellItem"
})
export type ShellItem = typeof ShellItem.Type
