// Errors that are stored or sent to another process. They are serialised as {name, data}, and recognised by their name.

import { Schema } from "effect"

export interface NamedErrorObject<Name extends string = string, Data = unknown> {
  readonly name: Name
  readonly data: Data
}

/** Also true for a deserialised {name, data}. */
const hasName = <Name extends string>(value: unknown, name: Name): value is NamedErrorObject<Name> =>
  typeof value === "object" && value !== null && "name" in value && value.name === name

/** `describe` returns the message for logs and users, if the name isn't enough. */
function create<const Name extends string, const Fields extends Schema.Struct.Fields>(
  name: Name,
  fields: Fields,
  describe: (data: Schema.Struct<Fields>["Type"]) => string = () => name
) {
  const data = Schema.Struct(fields)
  type Data = typeof data.Type
  const schema = Schema.Struct({ name: Schema.Literal(name), data }).annotate({ identifier: name })

  return class extends Error {
    static readonly tag = name
    static readonly Schema = schema
    static readonly isInstance = (value: unknown): value is NamedErrorObject<Name, Data> => hasName(value, name)

    override readonly name = name
    readonly data: Data

    constructor(data: Data, options?: ErrorOptions) {
      super(describe(data), options)
      this.data = data
    }

    toObject(): NamedErrorObject<Name, Data> {
      return { name, data: this.data }
    }
  }
}

/**
 * Any other error. `ref` is also in the server's log, so that a user's report can be found there. `isDiskFull` tells that
 * the user only has to make room.
 */
class Unknown extends create("UnknownError", {
  message: Schema.String,
  ref: Schema.optionalKey(Schema.String),
  isDiskFull: Schema.optionalKey(Schema.Boolean)
}) {}

export const NamedError = { create, hasName, Unknown }
