// What a provider's loader is: the rule of one provider that needs more than a key and an address.

import { arch, platform, release } from "node:os"
import type { AuthInfo } from "#common/auth.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"
import type { ModelLoader } from "#server/provider/sdk/sdk.ts"
import { version } from "#server/runtime/version.ts"

/** It runs for every folder, so it loads no package and asks no server: the functions that it returns do. */
export type Loader = (candidate: Candidate) => Findings

export type Variables = Readonly<Record<string, string | undefined>>

interface Candidate extends Pick<ProviderInfo, "options" | "source"> {
  readonly credential: AuthInfo | undefined
  readonly environment: Variables
  readonly directory: string
}

export interface Findings {
  /** The findings alone make the provider usable. All else also holds when something else does. */
  readonly autoload: boolean
  /** What the user has to set before a model can be called. */
  readonly missing?: string
  readonly options?: JsonRecord
  /** The last word on the options of one model's client. */
  readonly optionsFor?: (options: JsonRecord, model: ProviderModel) => JsonRecord
  readonly getModel?: ModelLoader
  /** Values for the placeholders in base URLs. */
  readonly vars?: Variables
  readonly discoverModels?: () => Promise<readonly ProviderModel[]>
}

/** The first text that says something. */
export const firstText = (...values: readonly unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "")

/** A stored credential as the kind that it is; the other kind is absent. */
export const stored = (credential: AuthInfo | undefined) => ({
  api: credential?.type === "api" ? credential : undefined,
  oauth: credential?.type === "oauth" ? credential : undefined
})

export const userAgent = (product: string) => `kestrune/${version} ${product} (${platform()} ${release()}; ${arch()})`
