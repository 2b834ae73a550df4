// Authentication of a request. Headers that the user has set take precedence.

import { type Config, Data, Effect } from "effect"
import { LLMError } from "#server/llm/error.ts"
import type { StringRecord } from "#server/llm/request.ts"
import type { HttpCall } from "#server/llm/transport/call.ts"

export class MissingCredentialError extends Data.TaggedError("LLM.MissingCredential")<{ readonly message: string }> {}

type CredentialFailure = MissingCredentialError | Config.ConfigError

export interface Auth {
  /** Returns the call's headers, including those for authentication. */
  readonly apply: (call: HttpCall) => Effect.Effect<StringRecord, CredentialFailure | LLMError>
  /**
   * Runs this one first and hands its headers to `next` as the call's headers. If both set the
   * same header through `header`, the first one therefore wins.
   */
  readonly andThen: (next: Auth) => Auth
  /**
   * Tries `other` on the original call after a failure of any kind, not just a missing credential.
   */
  readonly orElse: (other: Auth) => Auth
}

/** A secret that is loaded for each request. */
interface Credential {
  readonly load: Effect.Effect<string, CredentialFailure>
  readonly orElse: (other: Credential) => Credential
  readonly bearer: () => Auth
  readonly header: (name: string) => Auth
}

const auth = (apply: Auth["apply"]): Auth => ({
  apply,
  andThen: (next) => auth((call) => Effect.flatMap(apply(call), (headers) => next.apply({ ...call, headers }))),
  orElse: (other) => auth((call) => Effect.catch(apply(call), () => other.apply(call)))
})

/**
 * The name is lowered to match the keys of `HttpCall`, and the call's headers are spread last so
 * that they win. With `X-Api-Key` and "k", a call that already has `x-api-key: u` keeps "u".
 */
const header = (name: string, secret: string) =>
  auth(({ headers }) => Effect.succeed({ [name.toLowerCase()]: secret, ...headers }))

const bearer = (secret: string) => header("authorization", `Bearer ${secret}`)

function credential(load: Credential["load"]): Credential {
  // The secret is loaded inside `apply`, so each request runs `load` again, and a failed load
  // becomes a failure of `apply` that `orElse` can catch.
  const withSecret = (toAuth: (secret: string) => Auth) =>
    auth((call) => Effect.flatMap(load, (secret) => toAuth(secret).apply(call)))
  return {
    load,
    // If both loads fail, the error of the second one is reported.
    orElse: (other) => credential(Effect.catch(load, () => other.load)),
    bearer: () => withSecret(bearer),
    header: (name) => withSecret((secret) => header(name, secret))
  }
}

export const Auth = { none: auth(({ headers }) => Effect.succeed(headers)), auth, header, bearer, credential }

export function toLLMError(error: CredentialFailure | LLMError): LLMError {
  if (error instanceof LLMError) return error
  // After the two checks by class, only a `ConfigError` remains for the last branch.
  const reason =
    error instanceof MissingCredentialError
      ? ({ _tag: "AuthenticationReason", kind: "missing", message: error.message } as const)
      : ({ _tag: "InvalidRequestReason", message: `Failed to resolve auth config: ${error.message}` } as const)
  return new LLMError({ module: "Auth", method: "apply", reason })
}
