import { Schema } from "effect"

const optionalText = Schema.optionalKey(Schema.String)

export const Project = Schema.Struct({
  id: Schema.String,
  worktree: Schema.String,
  vcs: Schema.optionalKey(Schema.Literal("git").annotate({ identifier: "Project.Vcs" })),
  name: optionalText,
  icon: Schema.optionalKey(
    Schema.Struct({ url: optionalText, override: optionalText, color: optionalText }).annotate({
      identifier: "Project.Icon"
    })
  ),
  commands: Schema.optionalKey(Schema.Struct({ start: optionalText }).annotate({ identifier: "Project.Commands" })),
  time: Schema.Struct({
    created: Schema.Natural,
    updated: Schema.Natural,
    initialized: Schema.optionalKey(Schema.Natural)
  }).annotate({ identifier: "Project.Time" }),
  sandboxes: Schema.Array(Schema.String)
}).annotate({ identifier: "Project" })
export type Project = typeof Project.Type
