// Routes for signing in to model providers, and signing out.

import { Cause, Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import {
  IntegrationAttempt,
  IntegrationAttemptStatus,
  IntegrationInfo,
  IntegrationInputs
} from "#common/records/v2/provider.ts"
import { InvalidRequestError, notFound } from "#server/http/error.ts"
import { api, operation } from "#server/http/route.ts"
import { Located, LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { CodeRequired } from "#server/provider/v2/sign-in-attempts.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/**
 * Lists integrations, connects them with a key or through OAuth, and manages the credentials that
 * result. An OAuth connection takes several requests: `connectOAuth` starts an attempt and returns
 * its id, `attemptStatus` reports on it, and `completeAttempt` or `cancelAttempt` ends it. The
 * handlers keep no state of their own; attempts and credentials are held behind Integration.
 * Failures of a sign-in method pass through `refuseWith`, which turns them into an
 * InvalidRequestError with a `kind` that clients can tell apart.
 */
const query = LocationQuery
const text = Schema.String
/**
 * The key may be absent, but if it is present it has to be a string.
 */
const label = Schema.optionalKey(text)
const success = HttpApiSchema.NoContent

const integration = { params: { integrationID: text }, query }
const attempt = { params: { attemptID: text }, query }
/**
 * Holds the success and error as well, because removing and renaming a credential answer alike: no
 * content, or not found.
 */
const credential = { params: { credentialID: text }, query, success, error: notFound }

export const IntegrationGroup = HttpApiGroup.make("server.integration")
  .add(
    HttpApiEndpoint.get("list", "/api/integration", {
      query,
      success: Located(Schema.Array(IntegrationInfo))
    }).annotateMerge(
      operation(
        "v2.integration.list",
        "List integrations",
        "Retrieve available integrations and their authentication methods."
      )
    ),
    HttpApiEndpoint.get("get", "/api/integration/:integrationID", {
      ...integration,
      success: Located(Schema.optionalKey(IntegrationInfo))
    }).annotateMerge(
      operation("v2.integration.get", "Get integration", "Retrieve one integration and its authentication methods.")
    ),
    HttpApiEndpoint.post("connectKey", "/api/integration/:integrationID/connect/key", {
      ...integration,
      payload: Schema.Struct({ key: text, label }),
      success,
      error: InvalidRequestError
    }).annotateMerge(
      operation(
        "v2.integration.connect.key",
        "Connect with key",
        "Run a key authentication method and store the resulting credential."
      )
    ),
    HttpApiEndpoint.post("connectOAuth", "/api/integration/:integrationID/connect/oauth", {
      ...integration,
      payload: Schema.Struct({ methodID: text, inputs: IntegrationInputs, label }),
      success: Located(IntegrationAttempt),
      error: InvalidRequestError
    }).annotateMerge(
      operation(
        "v2.integration.connect.oauth",
        "Begin OAuth connection",
        "Start an OAuth attempt and return the authorization details."
      )
    ),
    HttpApiEndpoint.get("attemptStatus", "/api/integration/attempt/:attemptID", {
      ...attempt,
      success: Located(IntegrationAttemptStatus),
      error: notFound
    }).annotateMerge(
      operation(
        "v2.integration.attempt.status",
        "Get OAuth attempt status",
        "Poll the current status of an OAuth attempt."
      )
    ),
    HttpApiEndpoint.post("completeAttempt", "/api/integration/attempt/:attemptID/complete", {
      ...attempt,
      payload: Schema.Struct({ code: Schema.optionalKey(text) }),
      success,
      error: [InvalidRequestError, notFound]
    }).annotateMerge(
      operation(
        "v2.integration.attempt.complete",
        "Complete OAuth connection",
        "Complete a code-based OAuth attempt and store the resulting credential."
      )
    ),
    HttpApiEndpoint.delete("cancelAttempt", "/api/integration/attempt/:attemptID", {
      ...attempt,
      success
    }).annotateMerge(
      operation(
        "v2.integration.attempt.cancel",
        "Cancel OAuth connection",
        "Cancel an OAuth attempt and release its resources."
      )
    ),
    HttpApiEndpoint.delete("removeCredential", "/api/credential/:credentialID", credential).annotateMerge(
      operation("v2.credential.remove", "Remove credential", "Remove a stored integration credential.")
    ),
    HttpApiEndpoint.patch("updateCredential", "/api/credential/:credentialID", {
      ...credential,
      payload: Schema.Struct({ label: text })
    }).annotateMerge(operation("v2.credential.update", "Update credential", "Update a stored credential label."))
  )
  .middleware(LocationMiddleware)
  .annotateMerge(
    OpenApi.annotations({
      title: "integrations",
      description: "Integration discovery and authentication routes."
    })
  )

/**
 * Handlers with a `Located` success schema go through `withLocation`, which adds the location to
 * their data. The others answer with no content and call Integration directly.
 */
export const IntegrationHandlers = HttpApiBuilder.group(api.add(IntegrationGroup), "server.integration", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("IntegrationHttpApi.list")(() =>
      withLocation(Integration.use((integrations) => integrations.list()))
    ),
    get: Effect.fn("IntegrationHttpApi.get")(function* ({ params: { integrationID } }) {
      // An unknown integration is no error here: `data` is then undefined, and the answer has only
      // the location.
      const { location, data } = yield* withLocation(Integration.use((integrations) => integrations.get(integrationID)))
      // The schema has `data` as an optional key, which may be absent but not undefined. So the
      // key is left out instead of being passed on without a value.
      return { location, ...(data !== undefined && { data }) }
    }),
    connectKey: Effect.fn("IntegrationHttpApi.connectKey")(function* ({ params, payload: { key, ...payload } }) {
      // Copied keys often end with a line break.
      const trimmedKey = key.trim()
      // Checked after trimming, so a key of nothing but spaces is refused too. " abc\n" is stored
      // as "abc".
      if (trimmedKey === "") return yield* new InvalidRequestError({ message: "The key is empty", field: "key" })
      // `params` gives the integration's id and `payload` the label, if one was sent. The trimmed
      // key is passed by name, since the raw one was taken out of the payload above.
      yield* Integration.use(({ connection }) => connection.key({ ...params, ...payload, key: trimmedKey }))
    }),
    connectOAuth: Effect.fn("IntegrationHttpApi.connectOAuth")(({ params, payload }) =>
      withLocation(Integration.use(({ connection }) => connection.oauth({ ...params, ...payload }))).pipe(
        refuseWith((error) => ({ message: errorMessage(error), kind: authenticationFailed.kind }))
      )
    ),
    attemptStatus: Effect.fn("IntegrationHttpApi.attemptStatus")(({ params: { attemptID } }) =>
      withLocation(statusOf(attemptID))
    ),
    completeAttempt: Effect.fn("IntegrationHttpApi.completeAttempt")(function* ({ params, payload }) {
      // Run only for its failure: an unknown attempt gives a not-found error. It has to stay
      // outside `refuseWith`, which would turn that error into a refused sign-in.
      yield* statusOf(params.attemptID)
      // A missing code gets its own `kind`, so that a client can ask for it; any other failure
      // gets a general message. The full cause goes to the log, and the attempt's status can tell
      // the client more. `connectOAuth` differs, as it sends the text of the error itself. A cause
      // that consists only of interrupts stays an interrupt and is not reported as a refusal.
      yield* Integration.use(({ attempt }) => attempt.complete({ ...params, ...payload })).pipe(
        refuseWith((error) => (error instanceof CodeRequired ? codeRequired : authenticationFailed))
      )
    }),
    cancelAttempt: Effect.fn("IntegrationHttpApi.cancelAttempt")(({ params: { attemptID } }) =>
      Integration.use(({ attempt }) => attempt.cancel(attemptID))
    ),
    removeCredential: Effect.fn("IntegrationHttpApi.removeCredential")(({ params: { credentialID } }) =>
      Integration.use(({ connection }) => connection.remove(credentialID))
    ),
    updateCredential: Effect.fn("IntegrationHttpApi.updateCredential")(({ params: { credentialID }, payload }) =>
      Integration.use(({ connection }) => connection.rename(credentialID, payload.label))
    )
  })
)

/**
 * Clients tell the cases apart by `kind`, and the integration test compares both strings exactly.
 */
const codeRequired = { message: "Authorization code is required", kind: "integration_code_required" }
/**
 * `connectOAuth` takes only the `kind` from here and supplies its own message.
 */
const authenticationFailed = { message: "Authentication failed", kind: "integration_authorization" }

/**
 * Gives the status of an attempt, or fails with NotFoundError if there is none. `attemptStatus`
 * returns the result, while `completeAttempt` needs only the failure.
 */
const statusOf = Effect.fnUntraced(function* (attemptID: string) {
  const status = yield* Integration.use(({ attempt }) => attempt.status(attemptID))
  // The error is yielded, which ends the generator, so the right side of `??` never produces a
  // value.
  return status ?? (yield* new NotFoundError({ message: `Attempt not found: ${attemptID}` }))
})

/** Converts all failures of a sign-in method, including thrown errors. */
const refuseWith = (explain: (error: unknown) => { readonly message: string; readonly kind: string }) =>
  Effect.catchCause((cause: Cause.Cause<unknown>) =>
    Cause.hasInterruptsOnly(cause)
      ? Effect.interrupt
      : Effect.andThen(
          Effect.logWarning("sign-in refused", cause),
          new InvalidRequestError(explain(Cause.squash(cause)))
        )
  )
