import { Effect, Schema, SchemaIssue } from "effect"
import { ConfigInvalidError } from "#server/config/error.ts"

const formatIssue = SchemaIssue.makeFormatterStandardSchemaV1()

/** Decodes settings and reports all errors. The report contains no values, since they may be secrets. */
export const validateSettings = <A>(schema: Schema.Decoder<A>, data: unknown, source: string) =>
  Effect.mapError(
    Schema.decodeUnknownEffect(schema)(data, { errors: "all" }),
    ({ issue }) =>
      new ConfigInvalidError({
        path: source,
        issues: withoutRuledOut(formatIssue(issue).issues).map(({ message, path = [] }) => ({
          message,
          path: path.map(String)
        }))
      })
  )

/** If a setting may have several forms, only one of them is meant. That another has no such member is no mistake. */
function withoutRuledOut<Issue extends { readonly message: string }>(issues: readonly Issue[]) {
  const meant = issues.filter(({ message }) => message !== "Expected never")
  return meant.length > 0 ? meant : issues
}
