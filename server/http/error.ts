// What an answer says when a request fails: {name, data}, where the name is the contract.

import { Cause, Effect, Schema, SchemaGetter } from "effect"
import { HttpServerError, HttpServerResponse } from "effect/http"
import { HttpApiError, HttpApiSchema } from "effect/http-api"
import { NamedError, type NamedErrorObject } from "#common/named-error.ts"
import { NotFoundError } from "#server/runtime/not-found-error.ts"

const text = Schema.String

/** A request that makes no sense as it stands; `kind` tells which part of it. */
export class BadRequest extends NamedError.create("BadRequest", {
  message: text,
  kind: Schema.optionalKey(Schema.Literals(["Params", "Headers", "Query", "Payload"]))
}) {}

export class InvalidRequestError extends Schema.TaggedError<InvalidRequestError>()(
  "InvalidRequestError",
  { message: text, kind: Schema.optionalKey(text), field: Schema.optionalKey(text) },
  { httpApiStatus: 400 }
) {}

// Named errors as routes declare them.
export const badRequest = BadRequest.Schema.pipe(HttpApiSchema.status(400))
export const notFound = NotFoundError.pipe(
  Schema.encodeTo(
    Schema.Struct({ name: Schema.Literal("NotFoundError"), data: Schema.Struct({ message: text }) }).annotate({
      identifier: "NotFoundError"
    }),
    {
      decode: SchemaGetter.transform(({ data }) => ({ _tag: "NotFoundError" as const, ...data })),
      encode: SchemaGetter.transform(({ message }) => ({ name: "NotFoundError" as const, data: { message } }))
    }
  ),
  HttpApiSchema.status(404)
)

/** Failures of the services below that a caller can do something about. Every other one is ours. */
const statuses: Readonly<Record<string, number>> = {
  ConfigJsonError: 400,
  ConfigInvalidError: 400,
  ProviderModelNotFoundError: 400,
  ProviderInitError: 400,
  NoProvidersError: 400,
  NoModelsError: 400,
  "Image.DecodeError": 400,
  "Image.SizeError": 400,
  UnknownError: 400,
  NotFoundError: 404,
  SessionBusyError: 409
}

/** The answer to a request that has failed in a way that its route does not declare. */
export const answerFailure = (cause: Cause.Cause<unknown>): Effect.Effect<HttpServerResponse.HttpServerResponse> => {
  if (Cause.hasInterruptsOnly(cause)) return Effect.succeed(interrupted)
  for (const reason of cause.reasons) {
    const error = reason._tag === "Fail" ? reason.error : reason._tag === "Die" ? reason.defect : undefined
    const known = explain(error)
    if (known !== undefined) return Effect.succeed(known)
  }
  const ref = `err_${crypto.randomUUID().slice(0, 8)}`
  const message = "Unexpected server error. Check server logs for details."
  return Effect.as(Effect.logError("failed", { ref }, cause), failure(500, new NamedError.Unknown({ message, ref })))
}

export const failure = (status: number, { name, data }: NamedErrorObject) =>
  HttpServerResponse.jsonUnsafe({ name, data }, { status })

/** The folder has been closed under the request, or the server is about to end. */
const interrupted = failure(
  503,
  new NamedError.Unknown({ message: "The project was closed or reloaded while it answered." })
)

const explain = (error: unknown) => {
  if (HttpApiError.HttpApiSchemaError.is(error)) {
    const { kind, cause } = error
    if (kind === "Body" || kind === "ResponseHeaders") return undefined
    return failure(400, new BadRequest({ message: cause.message, kind }))
  }
  if (HttpServerError.isHttpServerError(error)) return explainTransport(error.reason)
  const status = error instanceof Error ? statuses[error.name] : undefined
  return status === undefined ? undefined : failure(status, toNamed(error as Error))
}

const explainTransport = (reason: HttpServerError.HttpServerErrorReason) => {
  switch (reason._tag) {
    case "RouteNotFound":
      return HttpServerResponse.empty({ status: 404 })
    case "RequestParseError":
      return reason.reason === "BodyTooLarge"
        ? failure(413, new BadRequest({ message: "The body is too large", kind: "Payload" }))
        : failure(400, new BadRequest({ message: "The body could not be read", kind: "Payload" }))
    default:
      return undefined
  }
}

/** Tagged errors carry their fields themselves. Their causes stay here. */
const toNamed = (error: Error & { readonly _tag?: string }): NamedErrorObject => {
  const { _tag, name, message, cause, ...fields } = error
  return { name, data: "data" in fields ? fields.data : { message, ...fields } }
}
