// Decides whether a provider may use the keys of the environment. They belong to the service that the catalogue names.

import type { Feed } from "#server/provider/catalox/record.ts"
import type { Variables } from "#server/provider/loader/loader.ts"
import { isOwnAddress, Package } from "#server/provider/package.ts"
import { fillPlaceholders } from "#server/provider/sdk/access.ts"

interface Service {
  readonly npm?: string | undefined
  readonly api?: string | undefined
  readonly env?: readonly string[] | undefined
}

interface Configured {
  readonly npm?: string | undefined
  /** The variables that the user has named for the provider. They may be sent to any address. */
  readonly env?: readonly string[] | undefined
  /** The addresses that the user has set in place of the catalogue's. */
  readonly addresses: readonly unknown[]
}

export function mayUseEnvironmentKeys(
  { feed, environment }: { readonly feed: Feed; readonly environment: Variables },
  providerID: string,
  { npm, env, addresses }: Configured
) {
  if (env !== undefined && env.length > 0) return true
  const fill = (url: unknown) => fillPlaceholders(`${url}`, (name) => environment[name])
  // There may be no catalogue.
  const known: Service = feed[providerID] ?? { npm }
  // Other regions of a service are providers of their own, with the same variables.
  const regions = Object.values(feed).filter((provider) => provider.env?.some((name) => known.env?.includes(name)))
  const isOwn = (address: string) =>
    [known, ...regions].some(({ npm = "", api }) =>
      api === undefined ? isOwnAddress(npm, address) : isSameService(fill(api), address)
    )
  return addresses.filter(Boolean).every((address) => isOwn(fill(address)))
}

const isSameService = (one: string, other: string) =>
  URL.parse(one)?.host === URL.parse(other)?.host ||
  Object.values(Package).some(({ npm }) => isOwnAddress(npm, one) && isOwnAddress(npm, other))
