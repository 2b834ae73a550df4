// Converts errors to HTTP responses of the form {name, data}. Clients recognise errors by their name.

import { Cause, Effect, Schema, SchemaGetter } from "effect"
import { HttpServerError, HttpServerResponse } from "effect/http"
import { HttpApiError, HttpApiSchema } from "effect/http-api"
import { isDamageError } from "#common/node/sqlite-rows.ts"
import { NamedError, type NamedErrorObject } from "#common/records/named-error.ts"
import {
  ConfigDirectoryTypoError,
  ConfigFrontmatterError,
  ConfigInvalidError,
  ConfigJsonError,
  ConfigRemoteAuthError
} from "#server/config/error.ts"
import { reportDamage } from "#server/runtime/database/damage.ts"
import { databaseFile } from "#server/runtime/database/database.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"

const text = Schema.String

/** An invalid request. `kind` names the invalid part, and `folder` one that is missing. */
export class BadRequest extends NamedError.create("BadRequest", {
  message: text,
  folder: Schema.optionalKey(text),
  kind: Schema.optionalKey(Schema.Literals(["Params", "Headers", "Query", "Payload"]))
}) {}

export class DiskFullError extends NamedError.create("DiskFullError", { message: text }) {}

export class InvalidRequestError extends Schema.TaggedError<InvalidRequestError>()(
  "InvalidRequestError",
  { message: text, kind: Schema.optionalKey(text), field: Schema.optionalKey(text), folder: Schema.optionalKey(text) },
  { httpApiStatus: 400 }
) {}

export const badRequest = errorWithStatus(BadRequest, 400)
export const notFound = errorWithStatus(NotFoundError, 404)

/**
 * Declares a service's error on a route: `error: [errorWithStatus(SessionBusyError, 409)]`. The handler fails with it,
 * and the response is {name, data} with this status. The data of a tagged error are its message and its fields, except
 * for the cause.
 */
export function errorWithStatus<Wire extends Schema.Top>(
  error: { readonly Schema: Wire },
  status: number
): Wire["Rebuild"]
export function errorWithStatus<Class extends TaggedErrorClass>(
  error: Class,
  status: number
): Schema.Codec<Class["Type"], unknown>
export function errorWithStatus(error: TaggedErrorClass | { readonly Schema: Schema.Top }, status: number): Schema.Top {
  return HttpApiSchema.status(status)("Schema" in error ? error.Schema : toNamedErrorSchema(error))
}

type TaggedErrorClass = Schema.Top & {
  readonly Type: Error
  readonly fields: Schema.Struct.Fields & { readonly _tag: Schema.tag<string> }
}

function toNamedErrorSchema(error: TaggedErrorClass) {
  const { _tag, cause: _cause, ...fields } = error.fields
  const name = _tag.schema.literal
  const data = Schema.Struct({ ...fields, message: text })
  return Schema.declare(Schema.is(error)).pipe(
    Schema.encodeTo(Schema.Struct({ name: Schema.Literal(name), data }).annotate({ identifier: name }), {
      decode: SchemaGetter.forbidden(() => "errors are only sent"),
      // A spread doesn't include the message if it is a getter.
      encode: SchemaGetter.transform((failed: Error) => ({ name, data: { ...failed, message: failed.message } }))
    })
  )
}

/** Any route may fail because the folder's settings are invalid. */
export const configErrors = [
  ConfigJsonError,
  ConfigInvalidError,
  ConfigFrontmatterError,
  ConfigDirectoryTypoError,
  ConfigRemoteAuthError
]

/** Returns the response for a failure that the route doesn't declare. */
export function answerFailure(cause: Cause.Cause<unknown>): Effect.Effect<HttpServerResponse.HttpServerResponse> {
  if (Cause.hasInterruptsOnly(cause)) return Effect.succeed(interruptedResponse)
  for (const reason of cause.reasons) {
    const error = reason._tag === "Fail" ? reason.error : reason._tag === "Die" ? reason.defect : undefined
    const response = knownErrorResponse(error)
    if (response !== undefined) return Effect.succeed(response)
    if (isDamageError(error)) reportDamage(databaseFile())
    const message = diskFullMessage(error)
    if (message !== undefined)
      return Effect.as(Effect.logError("failed", cause), errorResponse(507, new DiskFullError({ message })))
  }
  const ref = `err_${crypto.randomUUID().slice(0, 8)}`
  const message = "Unexpected server error. Check server logs for details."
  return Effect.as(
    Effect.logError("failed", { ref }, cause),
    errorResponse(500, new NamedError.Unknown({ message, ref }))
  )
}

export const errorResponse = (status: number, { name, data }: NamedErrorObject) =>
  HttpServerResponse.jsonUnsafe({ name, data }, { status })

/** The folder was closed during the request, or the server is stopping. */
const interruptedResponse = errorResponse(
  503,
  new NamedError.Unknown({ message: "The project was closed or reloaded while it answered." })
)

function knownErrorResponse(error: unknown) {
  if (HttpApiError.HttpApiSchemaError.is(error)) {
    const { kind, cause } = error
    if (kind === "Body" || kind === "ResponseHeaders") return undefined
    return errorResponse(400, new BadRequest({ message: cause.message, kind }))
  }
  if (HttpServerError.isHttpServerError(error)) return transportErrorResponse(error.reason)
  return configErrors.some(({ isInstance }) => isInstance(error))
    ? errorResponse(400, error as NamedErrorObject)
    : undefined
}

function transportErrorResponse(reason: HttpServerError.HttpServerErrorReason) {
  switch (reason._tag) {
    case "RouteNotFound":
      return HttpServerResponse.empty({ status: 404 })
    case "RequestParseError":
      return reason.reason === "BodyTooLarge"
        ? errorResponse(413, new BadRequest({ message: "The body is too large", kind: "Payload" }))
        : errorResponse(400, new BadRequest({ message: "The body could not be read", kind: "Payload" }))
    default:
      return undefined
  }
}
