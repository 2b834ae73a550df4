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
        issues: formatIssue(issue).issues.map(({ message, path = [] }) => ({ message, path: path.map(String) }))
      })
  )
