// Signs the user in to a provider. Plugins implement the sign-in methods, and the resulting credentials are stored
// here.

import { Context, Effect, Fiber, Layer, Schema } from "effect"
import { AuthInfo } from "#common/records/auth.ts"
import {
  ProviderAuthMethod,
  ProviderAuthorization,
  type ProviderAuthorizeInput,
  type ProviderCallbackInput
} from "#common/records/provider-auth.ts"
import { Auth, type AuthError } from "#server/config/auth.ts"
import { ConfigJsonError } from "#server/config/error.ts"
import type { SignInFlow, SignInMethod } from "#server/config/plugin/hooks.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { maskSecrets } from "#server/llm/secrets.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const text = Schema.String

class OauthMissing extends Schema.TaggedError<OauthMissing>()("ProviderAuthOauthMissing", {
  providerID: text
}) {}
class OauthCodeMissing extends Schema.TaggedError<OauthCodeMissing>()("ProviderAuthOauthCodeMissing", {
  providerID: text
}) {}
class OauthCallbackFailed extends Schema.TaggedError<OauthCallbackFailed>()("ProviderAuthOauthCallbackFailed", {}) {}
class ValidationFailed extends Schema.TaggedError<ValidationFailed>()("ProviderAuthValidationFailed", {
  field: text,
  message: text
}) {}
/** The method doesn't exist, or its plugin could not start the sign-in. */
class AuthorizeFailed extends Schema.TaggedError<AuthorizeFailed>()("ProviderAuthAuthorizeFailed", {}) {}

type AuthorizeError = ValidationFailed | AuthorizeFailed
type CallbackError = OauthMissing | OauthCodeMissing | OauthCallbackFailed | AuthError
export type SignInError = AuthorizeError | CallbackError

interface ProviderRef {
  readonly providerID: string
}

export class ProviderAuth extends Context.Service<
  ProviderAuth,
  {
    /** The sign-in methods by provider id. A method is identified by its index. */
    readonly methods: () => Effect.Effect<Readonly<Record<string, readonly ProviderAuthMethod[]>>>
    /**
     * Starts a sign-in, and replaces an earlier one. Returns undefined for methods that only need a key to be stored.
     */
    readonly authorize: (
      input: ProviderRef & ProviderAuthorizeInput
    ) => Effect.Effect<ProviderAuthorization | undefined, AuthorizeError>
    /** Waits until the sign-in is complete, and stores its credential. */
    readonly callback: (input: ProviderRef & ProviderCallbackInput) => Effect.Effect<void, CallbackError>
  }
>()("@kestrune/ProviderAuth") {
  static readonly layer = Layer.effect(ProviderAuth, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: ProviderAuth,
    layer: ProviderAuth.layer,
    dependencies: [Auth.node, Plugin.node]
  })
}

interface Attempt {
  readonly method: number
  readonly flow: SignInFlow
  /** The exchange in progress, or its result. All callers share it, because a code can be exchanged only once. */
  exchange?: Fiber.Fiber<void, OauthCallbackFailed | AuthError>
}

const pluginTimeout = "300 seconds"

function* make() {
  const credentials = yield* Auth
  const plugin = yield* Plugin
  const attempts = yield* perInstance(Effect.sync(() => new Map<string, Attempt>()))

  /** If two plugins support the same provider, the later one is used. */
  const methodsByProvider = Effect.map(plugin.list(), (all) => {
    const hooks = all.flatMap(({ auth }) => (Array.isArray(auth?.methods) ? [auth] : []))
    return new Map(hooks.map(({ provider, methods }) => [provider, methods]))
  })

  const methods = Effect.fn("ProviderAuth.methods")(function* () {
    const publicMethods: Record<string, readonly ProviderAuthMethod[]> = {}
    for (const [providerID, given] of yield* methodsByProvider) {
      const decoded = decodeMethods(JSON.parse(JSON.stringify(given)))
      if (decoded._tag === "Success") publicMethods[providerID] = decoded.success
      else yield* Effect.logWarning("malformed sign-in methods", { providerID, error: decoded.failure.message })
    }
    return publicMethods
  })

  const authorize = Effect.fn("ProviderAuth.authorize")(function* (input: ProviderRef & ProviderAuthorizeInput) {
    const { providerID, inputs = {} } = input
    const method = (yield* methodsByProvider).get(providerID)?.[input.method]
    if (method === undefined) return yield* new AuthorizeFailed()
    if (method.type !== "oauth") return undefined

    const logAndFail = Effect.catch((error) => Effect.andThen(logFailure(providerID, error), new AuthorizeFailed()))
    const invalidInput = yield* logAndFail(callPlugin(() => validationError(method, inputs)))
    if (invalidInput !== undefined) return yield* invalidInput
    const flow = yield* logAndFail(callPlugin(() => method.authorize!(inputs)))
    const authorization = yield* logAndFail(Schema.decodeUnknownEffect(ProviderAuthorization)(flow))
    const pending = yield* attempts
    pending.set(providerID, { method: input.method, flow })
    return authorization
  })

  const finish = Effect.fnUntraced(function* (providerID: string, attempt: Attempt, code: string | undefined) {
    const credential = yield* callPlugin(() => attempt.flow.callback(code)).pipe(
      Effect.filterOrFail(
        (result) => result?.type === "success",
        () => "the provider refused"
      ),
      // The schema's own error would contain the tokens.
      Effect.map((result): unknown => ({ ...result, type: "key" in result ? "api" : "oauth" })),
      Effect.flatMap((entry) => Effect.mapError(decodeCredential(entry), () => "the plugin gave no whole credential")),
      Effect.catch((error) => Effect.andThen(logFailure(providerID, error), new OauthCallbackFailed()))
    )
    // The user has started another sign-in meanwhile, perhaps with another account.
    if ((yield* attempts).get(providerID) !== attempt) return yield* new OauthCallbackFailed()
    yield* credentials.set(providerID, credential).pipe(
      Effect.tapError((error) => logFailure(providerID, error)),
      Effect.catchIf((error) => error instanceof ConfigJsonError, Effect.die)
    )
  })

  const callback = Effect.fn("ProviderAuth.callback")(function* (input: ProviderRef & ProviderCallbackInput) {
    const { providerID, method } = input
    const code = input.code?.trim() || undefined
    const attempt = (yield* attempts).get(providerID)
    if (attempt?.method !== method) return yield* new OauthMissing({ providerID })
    if (attempt.flow.method === "code" && code === undefined) return yield* new OauthCodeMissing({ providerID })

    // After a failure, the user can enter another code. The exchange continues if the page stops waiting for it. After
    // a success, further calls succeed as well, because the first response may have been lost.
    if (attempt.exchange === undefined || attempt.exchange.pollUnsafe()?._tag === "Failure") {
      const { scope } = yield* currentInstance
      attempt.exchange = yield* Effect.forkIn(finish(providerID, attempt, code), scope)
    }
    yield* Fiber.join(attempt.exchange)
  })

  return ProviderAuth.of({ methods, authorize, callback })
}

const decodeMethods = Schema.decodeUnknownResult(Schema.Array(ProviderAuthMethod))
const decodeCredential = Schema.decodeUnknownEffect(AuthInfo)

/** Returns the validation error of the first invalid answer. Questions that were not asked are skipped. */
function validationError({ prompts = [] }: SignInMethod, inputs: Readonly<Record<string, string>>) {
  for (const { key, when, validate } of prompts) {
    const isAsked = when === undefined || (inputs[when.key] === when.value) === (when.op === "eq")
    const message = isAsked ? validate?.(inputs[key] ?? "") : undefined
    if (message) return new ValidationFailed({ field: key, message })
  }
  return undefined
}

const callPlugin = <A>(call: () => A | Promise<A>) =>
  Effect.timeout(Effect.tryPromise({ try: async () => call(), catch: errorMessage }), pluginTimeout)

const logFailure = (providerID: string, error: unknown) =>
  Effect.logWarning("sign-in failed", { providerID, error: maskSecrets(errorMessage(error), { url: "", headers: {} }) })
