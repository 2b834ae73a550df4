import { isSecureAddress } from "#common/release.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

/**
 * Fetches a program or its checksum over HTTPS only. Follows redirects itself, to refuse those to an insecure address.
 */
export async function secureFetch(address: string, signal: AbortSignal, redirects = 0): Promise<Response> {
  if (!isSecureAddress(address)) throw new Error(`${address} is no HTTPS address`)
  const response = await fetchWithoutTimeout(address, { signal, redirect: "manual" })
  if (response.ok) return response
  await response.body?.cancel()
  const next = response.headers.get("location")
  if (next === null || redirects === 10) throw new Error(`${address} answered ${response.status}`)
  return secureFetch(new URL(next, address).href, signal, redirects + 1)
}
