// Recognises a shell command that applies a patch.

import { Result } from "effect"
import type { ToolCallError } from "#server/tool/call-error.ts"
import { parsePatch, type PatchHunk } from "#server/tool/patch/parser.ts"

type PatchInvocation =
  | { readonly type: "Body"; readonly args: { readonly patch: string; readonly hunks: readonly PatchHunk[] } }
  | { readonly type: "PatchParseError"; readonly error: ToolCallError }
  | { readonly type: "NotApplyPatch" }

const APPLY_PATCH_COMMANDS = ["apply_patch", "applypatch"]

/** May be used by tools that run commands. */
export function maybeParseApplyPatch(words: readonly string[]): PatchInvocation {
  const patch = patchIn(words)
  if (patch === undefined) return { type: "NotApplyPatch" }
  return Result.match(parsePatch(patch), {
    onSuccess: ({ hunks }) => ({ type: "Body", args: { patch, hunks } }),
    onFailure: (error) => ({ type: "PatchParseError", error })
  })
}

function patchIn([command = "", ...args]: readonly string[]) {
  if (args.length === 1 && APPLY_PATCH_COMMANDS.includes(command)) return args[0]
  if (args.length !== 2 || command !== "bash" || args[0] !== "-lc") return undefined
  // Without quotes around the delimiter, the shell would expand the body.
  return /apply_patch\s*<<['"](?<delimiter>\w+)['"]\s*\n(?<patch>.*?)\n\k<delimiter>/s.exec(args[1]!)?.groups?.["patch"]
}
