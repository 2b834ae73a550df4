// The settings that all providers share.

import type { Model, RouteDefaults, RoutePatch } from "#server/llm/model.ts"
import type { Auth } from "#server/llm/transport/auth.ts"

export interface FacadeSettings extends RouteDefaults {
  /** The provider's own name, when it uses the protocol of another one. */
  readonly provider?: string | undefined
  readonly baseURL?: string | undefined
  readonly apiKey?: string | undefined
  /** Used in place of `apiKey`. */
  readonly auth?: Auth | undefined
}

export type MakeModel = (id: string) => Model

/** Makes the models of one provider. `Routes` are further ways to make them, such as `chat` and `responses`. */
export type Facade<Settings, Routes> = Routes & {
  readonly id: string
  readonly model: MakeModel
  readonly configure: (settings: Settings) => Facade<Settings, Routes>
}

/** Builds a provider with empty settings; `configure` returns one with settings. */
export function createFacade<Settings extends FacadeSettings, Routes extends { readonly model: MakeModel }>(
  id: string,
  createRoutes: (settings: Settings) => Routes
) {
  const configure = (settings: Settings): Facade<Settings, Routes> => {
    const provider = settings.provider ?? id
    return { ...createRoutes({ ...settings, provider }), id: provider, configure }
  }
  return configure({} as Settings)
}

/** `authenticate` puts the API key into the header that the provider expects. Local model servers often need no key. */
export const patchOf = (
  { baseURL, apiKey, auth, ...rest }: FacadeSettings,
  authenticate: (key: string) => Auth
): RoutePatch => ({
  ...rest,
  endpoint: { baseURL },
  auth: auth ?? (apiKey ? authenticate(apiKey) : undefined)
})
