import { Effect, Result } from "effect"
import type { FileMatch } from "#common/file.ts"
import { literalPatterns } from "#common/literal-pattern.ts"
import type { SearchError } from "#server/project/ripgrep/ripgrep.ts"

type Grep = (pattern: string) => Effect.Effect<readonly FileMatch[], SearchError>

/** If a pattern finds nothing or is invalid, searches for the LaTeX commands in it as they are written. */
export const grepWithCommands = Effect.fnUntraced(function* (pattern: string, grep: Grep) {
  const found = yield* Effect.result(grep(pattern))
  if (Result.isSuccess(found) && found.success.length > 0) return { matches: found.success, isLiteral: false }
  for (const literal of literalPatterns(pattern)) {
    const matches = yield* Effect.catchTag(grep(literal), "InvalidPatternError", () => Effect.succeed([]))
    if (matches.length > 0) return { matches, isLiteral: true }
  }
  return { matches: yield* Effect.fromResult(found), isLiteral: false }
})
