// Loaders configure providers that need more than a key and a URL.

import { arch, platform, release } from "node:os"
import type { JsonRecord } from "#common/json.ts"
import type { AuthInfo } from "#common/records/auth.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import type { ModelLoader } from "#server/provider/sdk/sdk.ts"
import { version } from "#server/runtime/version.ts"

/** Runs for every folder, so it must not load packages or send requests. The functions that it returns may do so. */
export type Loader = (candidate: Candidate) => Findings

export type Variables = Readonly<Record<string, string | undefined>>

interface Candidate extends Pick<ProviderInfo, "options" | "source"> {
  readonly credential: AuthInfo | undefined
  readonly environment: Variables
  readonly directory: string
}

export interface Findings {
  /**
   * The provider is usable with these findings alone. If false, they apply only if it is also configured in another
   * way.
   */
  readonly autoload: boolean
  /** Tells the user which setting is missing. Models can't be called without it. */
  readonly missing?: string
  readonly options?: JsonRecord
  /** Changes the options of a model's client as the last step. */
  readonly optionsFor?: (options: JsonRecord, model: ProviderModel) => JsonRecord
  readonly getModel?: ModelLoader
  /** Values for the placeholders in base URLs. */
  readonly vars?: Variables
  readonly discoverModels?: () => Promise<readonly ProviderModel[]>
}

/** Returns the first string that isn't blank. */
export const firstText = (...values: readonly unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "")

/** Returns the credential under its type. The other one is undefined. */
export const credentialByType = (credential: AuthInfo | undefined) => ({
  api: credential?.type === "api" ? credential : undefined,
  oauth: credential?.type === "oauth" ? credential : undefined
})

export const userAgent = (product: string) => `kestrune/${version} ${product} (${platform()} ${release()}; ${arch()})`
