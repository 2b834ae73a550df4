// What the settings of a folder would run, lift or send, and whether the user has agreed to it.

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
    "shell",
    "share",
    "permission",
    "undo",
    "variable",
    "file",
    "command",
    "address",
    "git"
  ]).annotate({ identifier: "HeldSetting.Kind" }),
  /** As it is written: a command line, an address, a rule. */
  detail: Schema.String,
  /** The file that has it. */
  source: Schema.String
}).annotate({ identifier: "HeldSetting" })
export type HeldSetting = typeof HeldSetting.Type

export const FolderTrust = Schema.Struct({
  /** The folder for which an agreement would count. */
  directory: Schema.String,
  /** What has no effect before the user agrees. */
  held: Schema.Array(HeldSetting),
  /** Names exactly this state of what would run. */
  fingerprint: Schema.String
}).annotate({ identifier: "FolderTrust" })
export type FolderTrust = typeof FolderTrust.Type

export const TrustAnswer = Schema.Struct({ fingerprint: Schema.String }).annotate({ identifier: "TrustAnswer" })
