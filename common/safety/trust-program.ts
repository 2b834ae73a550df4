import type { HeldSetting } from "#common/records/trust.ts"

const PROGRAMS: ReadonlySet<HeldSetting["kind"]> = new Set([
  "plugin",
  "tool",
  "package",
  "mcp",
  "lsp",
  "formatter",
  "shell",
  "command",
  "git"
])

/** Whether a setting of a folder runs a program. */
export const runsProgram = ({ kind }: Pick<HeldSetting, "kind">) => PROGRAMS.has(kind)
