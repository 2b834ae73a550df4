/*
 * Tells from the kind of a held setting alone whether it runs programs.
 */
import type { HeldSetting } from "#common/trust.ts"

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

export const runsProgram = ({ kind }: HeldSetting) => PROGRAMS.has(kind)
