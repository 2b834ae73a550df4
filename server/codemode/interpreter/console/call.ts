// `console`. Each call adds one entry to the log of the run.

import type { Node } from "acorn"
import { unavailable } from "#server/codemode/interpreter/builtin/refusal.ts"
import { formatConsoleTable } from "#server/codemode/interpreter/console/table.ts"
import { formatConsoleArgument } from "#server/codemode/interpreter/console/text.ts"
import type { Outside } from "#server/codemode/interpreter/outside.ts"
import { joinTexts } from "#server/codemode/interpreter/size.ts"
import type { Value } from "#server/codemode/interpreter/value.ts"

/**
 * The prefix marks the level in the log. The keys are also the list of methods that share the
 * general path.
 */
const prefixes = new Map([
  ["log", ""],
  ["info", ""],
  ["warn", "[warn] "],
  ["error", "[error] "],
  ["debug", "[debug] "]
])

export function invokeConsole(outside: Outside, name: string, args: Value[], node: Node): undefined {
  // Only the first argument is shown; a call without arguments logs "undefined".
  if (name === "dir") return outside.log(args.length === 0 ? "undefined" : formatConsoleArgument(args[0])) as undefined
  if (name === "table") return outside.log(formatConsoleTable(args)) as undefined
  const prefix = prefixes.get(name)
  // Compared with undefined, because the empty prefix of `log` and `info` is valid.
  if (prefix === undefined) throw unavailable(`console.${name}`, node)
  // The arguments are joined by spaces under the length limit before they reach the log.
  outside.log(prefix + joinTexts(args.map(formatConsoleArgument), " ", `console.${name} output`, node))
}
