// Plugin hooks for model providers: their list of models, and ways to sign in.

import type { AuthInfo } from "#common/auth.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProviderAuthMethod, ProviderAuthorization, ProviderAuthPrompt } from "#common/provider-auth.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"

type Pending<A> = A | Promise<A>

export interface ProviderHook {
  /** The id of a provider in the catalogue or the configuration. */
  readonly id: string
  /** Replaces the provider's models. */
  readonly models?: (
    provider: ProviderInfo,
    context: { readonly auth: AuthInfo | undefined }
  ) => Pending<Readonly<Record<string, ProviderModel>>>
}

export interface AuthHook {
  readonly provider: string
  /**
   * Converts a stored credential to options of the provider. `auth` reads the current credential, for a `fetch` that
   * renews tokens.
   */
  readonly loader?: (auth: () => Promise<AuthInfo | undefined>, provider: ProviderInfo) => Pending<JsonRecord>
  readonly methods: readonly SignInMethod[]
}

export interface SignInMethod extends Omit<ProviderAuthMethod, "prompts"> {
  /** `validate` returns an error message for an invalid answer. */
  readonly prompts?: readonly (ProviderAuthPrompt & { readonly validate?: (value: string) => string | undefined })[]
  /** Only for the type "oauth". */
  readonly authorize?: (inputs: Readonly<Record<string, string>>) => Pending<SignInFlow>
}

export interface SignInFlow extends ProviderAuthorization {
  /** Resolves when the sign-in has succeeded or failed. */
  readonly callback: (code?: string) => Pending<SignInResult>
}

type Fields<Type> = Omit<Extract<AuthInfo, { readonly type: Type }>, "type">

type SignInResult = { readonly type: "failed" } | ({ readonly type: "success" } & (Fields<"api"> | Fields<"oauth">))
