// What a plugin can add to a provider of models: its list of models, and ways to sign in to it.

import type { AuthInfo } from "#common/auth.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProviderAuthMethod, ProviderAuthorization, ProviderAuthPrompt } from "#common/provider-auth.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"

type Pending<A> = A | Promise<A>

export interface ProviderHook {
  /** Of a provider that the catalogue or the configuration knows. */
  readonly id: string
  /** Takes the place of the provider's models. */
  readonly models?: (
    provider: ProviderInfo,
    context: { readonly auth: AuthInfo | undefined }
  ) => Pending<Readonly<Record<string, ProviderModel>>>
}

export interface AuthHook {
  readonly provider: string
  /** Turns a stored credential into options of the provider. `auth` reads it anew, for a `fetch` that renews tokens. */
  readonly loader?: (auth: () => Promise<AuthInfo | undefined>, provider: ProviderInfo) => Pending<JsonRecord>
  readonly methods: readonly SignInMethod[]
}

export interface SignInMethod extends Omit<ProviderAuthMethod, "prompts"> {
  /** `validate` says what is wrong with an answer. */
  readonly prompts?: readonly (ProviderAuthPrompt & { readonly validate?: (value: string) => string | undefined })[]
  /** Of the type "oauth". */
  readonly authorize?: (inputs: Readonly<Record<string, string>>) => Pending<SignInFlow>
}

export interface SignInFlow extends ProviderAuthorization {
  /** Settles when the user has signed in, or has not. */
  readonly callback: (code?: string) => Pending<SignInResult>
}

type Fields<Type> = Omit<Extract<AuthInfo, { readonly type: Type }>, "type">

type SignInResult = { readonly type: "failed" } | ({ readonly type: "success" } & (Fields<"api"> | Fields<"oauth">))
