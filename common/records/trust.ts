// The settings of a folder that would run programs, lift restrictions or send data, and whether the user has agreed to
// them.

import { Schema } from "effect"

export const HeldSetting = Schema.Struct({
  kind: Schema.Literals([
    "plugin",
    "tool",
    "package",
    "mcp",
    "lsp",
    "formatter",
    "provider",
    "model",
    "request",
    "shell",
    "share",
    "permission",
    "undo",
    "variable",
    "file",
    "command",
    "address",
    "git",
    "other"
  ]).annotate({ identifier: "HeldSetting.Kind" }),
  /** The setting as it is written: a command line, an address, a rule. */
  detail: Schema.String,
  /** The file that contains the setting. */
  source: Schema.String
}).annotate({ identifier: "HeldSetting" })
export type HeldSetting = typeof HeldSetting.Type

export const FolderTrust = Schema.Struct({
  /** The folder that the user's agreement would apply to. */
  directory: Schema.String,
  /** The settings that have no effect before the user agrees. */
  held: Schema.Array(HeldSetting),
  /** A hash of all these settings. An agreement applies only to this exact state. */
  fingerprint: Schema.String
}).annotate({ identifier: "FolderTrust" })
export type FolderTrust = typeof FolderTrust.Type

export const TrustAnswer = Schema.Struct({ fingerprint: Schema.String }).annotate({ identifier: "TrustAnswer" })
