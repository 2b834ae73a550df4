/*
 * Fetches the manifest through the function that the caller passes, and reduces it to a target
 * without prepare, which the update controller only announces.
 */
import { isRecord, parseJson } from "#common/json.ts"
import type { UpdateTarget } from "#desktop/shell/update/updates.ts"
import { validDesktopVersion } from "#desktop/shell/update/version.ts"

const TIMEOUT_MS = 15_000

/** Reads the latest version for installations that can't update themselves. There is nothing to download. */
export async function readManifest(
  downloads: string,
  fetch: (address: string, init: RequestInit) => Promise<Response>
): Promise<UpdateTarget> {
  // The address must end with a slash, or manifest.json would replace its last path segment.
  const response = await fetch(new URL("manifest.json", downloads).href, {
    cache: "no-store",
    redirect: "error",
    signal: AbortSignal.timeout(TIMEOUT_MS)
  })
  if (!response.ok) throw new Error(`Update check failed: ${response.status}`)
  const manifest = parseJson(await response.text())
  // The argument true admits releases only, so 2.0.0-test.1.1 fails here.
  if (!isRecord(manifest) || !validDesktopVersion(manifest["version"], true)) throw new Error("Invalid update manifest")
  const { version, notes } = manifest
  return { version: version as string, notes: typeof notes === "string" ? notes : "" }
}
