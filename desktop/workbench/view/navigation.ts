import type { ProductSettings } from "#common/product.ts"

/** Decides whether an address opens in the view, in the user's browser, or not at all. */
export function productNavigation(address: string, { urls, authOrigin }: Pick<ProductSettings, "urls" | "authOrigin">) {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return "deny"
  const origins = [...Object.values(urls).map((product) => new URL(product).origin), authOrigin]
  return origins.includes(url.origin) ? "embed" : "external"
}
