// Validates data against a tool's schema.

import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { DataSchema } from "#server/codemode/tool/tree.ts"

/** Returns the decoded data, or fails with a description of the errors. */
export const decode = (schema: DataSchema, data: unknown): Effect.Effect<unknown, string> =>
  Schema.isSchema(schema)
    ? Effect.mapError(Schema.decodeUnknownEffect(schema)(data, { errors: "all" }), ({ message }) => message)
    : Effect.flatMap(faultOf(schema), (find) => {
        const fault = find(data)
        return fault === undefined ? Effect.succeed(data) : Effect.fail(fault)
      })

type FindFault = (data: unknown) => string | undefined

const compiled = new WeakMap<JsonRecord, FindFault>()

const faultOf = (schema: JsonRecord) =>
  Effect.gen(function* () {
    const known = compiled.get(schema)
    if (known) return known
    const { AjvJsonSchemaValidator } = yield* Effect.promise(() => import("@modelcontextprotocol/sdk/validation/ajv"))
    let find: FindFault = () => undefined
    try {
      const validate = new AjvJsonSchemaValidator().getValidator(schema)
      find = (data) => validate(data).errorMessage
    } catch {
      // The library can't compile this schema, so only the tool's own server validates the data.
    }
    compiled.set(schema, find)
    return find
  })
