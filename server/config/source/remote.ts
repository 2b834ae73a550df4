// Loads the settings that an organisation provides to signed-in users.

import { Effect, Predicate, Record } from "effect"
import { isRecord, parseJson } from "#common/json.ts"
import { isWebAddress } from "#common/network/web-address.ts"
import type { AuthInfo } from "#common/records/auth.ts"
import { download, DownloadError } from "#server/config/download.ts"
import { ConfigRemoteAuthError } from "#server/config/error.ts"
import { loadText } from "#server/config/source/source.ts"
import { fillVariables } from "#server/config/text/placeholder.ts"
import { Path } from "#server/runtime/global.ts"

interface Organisation {
  readonly url: string
  /** The token of the sign-in, by the name that placeholders use. */
  readonly env: Readonly<Record<string, string>>
}

/** Opening a folder waits for these requests. */
const timeoutMs = 5000

export const organisationsOf = (credentials: Readonly<Record<string, AuthInfo>>): readonly Organisation[] =>
  Object.entries(credentials).flatMap(([url, entry]) =>
    entry.type === "wellknown" && isWebAddress(url)
      ? [{ url: url.replace(/\/+$/, ""), env: { [entry.key]: entry.token } }]
      : []
  )

/** The settings are only defaults, so a folder opens without them if there is no network. */
export const loadRemote = ({ url, env }: Organisation) =>
  Effect.gen(function* () {
    const path = `${url}/.well-known/kestrune`
    const wellKnown = yield* fetchRecord(path, {})
    const reference = substituteWellKnownRemoteConfig({ value: wellKnown["remote_config"], env })
    const referencedDocument = reference && (yield* fetchRecord(reference.url, reference.headers ?? {}))
    const documents = [wellKnown["config"], referencedDocument?.["config"] ?? referencedDocument].filter(isRecord)
    return yield* Effect.forEach(documents, (document) =>
      loadText(JSON.stringify(document), { path, directory: Path.config, env, isRemote: true })
    )
  }).pipe(
    Effect.catchTag("DownloadError", ({ status, message }) =>
      status === 401 || status === 403
        ? Effect.fail(new ConfigRemoteAuthError({ url, message: `Sign in to ${url} again to get its settings` }))
        : Effect.as(Effect.logWarning("skipped remote configuration", { url, error: message }), [])
    )
  )

/**
 * Fills placeholders in the address of the settings. The server controls that address, so only the variables in `env`
 * are available.
 */
function substituteWellKnownRemoteConfig({ value, env }: { readonly value: unknown } & Pick<Organisation, "env">) {
  if (!isRecord(value) || typeof value["url"] !== "string") return undefined
  const fill = (text: string) => fillVariables(text, { env, isRemote: true })
  const { url, headers } = value
  return {
    url: fill(url),
    ...(isRecord(headers) && { headers: Record.map(Record.filter(headers, Predicate.isString), fill) })
  }
}

const fetchRecord = (url: string, headers: Readonly<Record<string, string>>) =>
  Effect.flatMap(download(url, { headers: { accept: "application/json", ...headers }, timeoutMs }), (bytes) => {
    const value = parseJson(bytes.toString())
    return isRecord(value) ? Effect.succeed(value) : new DownloadError({ message: "the answer is no JSON object" })
  })
