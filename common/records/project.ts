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

export const ProjectUpdate = Schema.Struct({
  name: optionalText,
  icon: Project.fields.icon,
  commands: Project.fields.commands
}).annotate({ identifier: "ProjectUpdate" })
export type ProjectUpdate = typeof ProjectUpdate.Type

/** `strategy` is set for a copy, and says how it was made. */
export const ProjectDirectory = Schema.Struct({ directory: Schema.String, strategy: optionalText }).annotate({
  identifier: "Project.Directory"
})
export type ProjectDirectory = typeof ProjectDirectory.Type

/**
 * Creates the copy at `directory`, or with a `name` inside of it. Without a directory, the copy is created in the
 * server's data folder.
 */
export const ProjectCopyInput = Schema.Struct({
  strategy: optionalText,
  directory: optionalText,
  name: optionalText
}).annotate({ identifier: "ProjectCopyInput" })
export type ProjectCopyInput = typeof ProjectCopyInput.Type

export const ProjectCopyRemoval = Schema.Struct({
  directory: Schema.String,
  force: Schema.optionalKey(Schema.Boolean)
}).annotate({ identifier: "ProjectCopyRemoval" })
export type ProjectCopyRemoval = typeof ProjectCopyRemoval.Type
