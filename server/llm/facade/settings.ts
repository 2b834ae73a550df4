// What a provider's configuration says of the way to its models.

import type { Model, RouteDefaults, RoutePatch } from "#server/llm/model.ts"
import type { Auth } from "#server/llm/transport/auth.ts"

export interface FacadeSettings extends RouteDefaults {
  /** Where a provider speaks another's protocol under its own name. */
  readonly provider?: string | undefined
  readonly baseURL?: string | undefined
  readonly apiKey?: string | undefined
  /** In place of the key. */
  readonly auth?: Auth | undefined
}

export type MakeModel = (id: string) => Model

/** The models of one provider. `Routes` are its further ways to make them. */
export type Facade<Settings, Routes> = Routes & {
  readonly id: string
  readonly model: MakeModel
  readonly configure: (settings: Settings) => Facade<Settings, Routes>
}

/** Without settings, until it is configured. */
export function facade<Settings extends FacadeSettings, Routes extends { readonly model: MakeModel }>(
  id: string,
  routes: (settings: Settings) => Routes
) {
  const configure = (settings: Settings): Facade<Settings, Routes> => {
    const provider = settings.provider ?? id
    return { ...routes({ ...settings, provider }), id: provider, configure }
  }
  return configure({} as Settings)
}

/** `prove` says how the provider wants to see the key. Servers on the own computer often want none. */
export const patchOf = (
  { baseURL, apiKey, auth, ...rest }: FacadeSettings,
  prove: (key: string) => Auth
): RoutePatch => ({
  ...rest,
  endpoint: { baseURL },
  auth: auth ?? (apiKey ? prove(apiKey) : undefined)
})
