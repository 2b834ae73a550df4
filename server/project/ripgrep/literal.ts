import { Effect } from "effect"
import type { FileMatch } from "#common/records/file.ts"
import { describeReading, isAsWritten, literalPatterns } from "#common/text/literal-pattern.ts"
import type { SearchError } from "#server/project/ripgrep/ripgrep.ts"

type Grep = (pattern: string) => Effect.Effect<readonly FileMatch[], SearchError>

/**
 * Searches for the LaTeX commands in a pattern as they are written, and for the regular expression if there are none:
 * "\sin" would match every word that begins with "in".
 */
export const grepWithCommands = Effect.fnUntraced(function* (pattern: string, grep: Grep) {
  const literals = literalPatterns(pattern)
  const literal =
    literals.length === 0
      ? []
      : yield* Effect.catchTag(grep(literals.join("|")), "InvalidPatternError", () => grep(literals[0]!))
  const asLiteral = { matches: literal, reading: describeReading(pattern, true) }
  if (literal.some(({ submatches }) => submatches.some(({ text }) => isAsWritten(text, pattern)))) return asLiteral
  return yield* grep(pattern).pipe(
    Effect.map((matches) => ({ matches, reading: describeReading(pattern, false) })),
    Effect.catchTag("InvalidPatternError", (error) => (literal.length > 0 ? Effect.succeed(asLiteral) : error))
  )
})
