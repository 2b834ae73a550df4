// Reads the newest published version for each installation method.

import { Effect, Schema } from "effect"
import { HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import type { ServerRelease } from "#common/release.ts"
import { findFormula, type InstallationMethod, packageName, programName } from "#server/config/installation/method.ts"
import { runCommand } from "#server/config/installation/run.ts"
import { registryOf } from "#server/config/npm/installer.ts"

interface Publisher {
  readonly server: ServerRelease
  readonly channel: string
}

const text = Schema.String
/**
 * These schemas name just the fields that are read, so other fields in an answer do no harm.
 */
const Formula = Schema.Struct({ versions: Schema.Struct({ stable: text }) })
const Versioned = Schema.Struct({ version: text })
const Tagged = Schema.Struct({ tag_name: text })
/**
 * An empty result list fails to decode, which is why the first element can be read below without a
 * check.
 */
const Packages = Schema.Struct({
  d: Schema.Struct({ results: Schema.NonEmptyArray(Schema.Struct({ Version: text })) })
})

/** The output of "brew info". */
const LocalFormula = Schema.fromJsonString(Schema.Struct({ formulae: Schema.NonEmptyArray(Formula) }))

/**
 * Asks the source that belongs to the method. The channel counts only for the npm registry.
 */
export const publishedVersion = Effect.fnUntraced(function* (
  method: InstallationMethod,
  { server, channel }: Publisher
) {
  switch (method) {
    case "brew": {
      const formula = yield* findFormula(server)
      if (formula === programName)
        return (yield* fetchJson(`/api/formula/${programName}.json`, server.homebrew, Formula)).versions.stable
      // A formula from the tap is looked up through brew itself. runCommand doesn't fail on a bad
      // exit code, so a failed call is noticed only when its output doesn't decode.
      const { stdout } = yield* runCommand(["brew", "info", "--json=v2", formula])
      return (yield* Schema.decodeEffect(LocalFormula)(stdout)).formulae[0].versions.stable
    }
    case "npm":
    case "pnpm":
    case "bun": {
      // The path below has no leading slash, so the registry's own path is kept up to its last
      // slash. The other paths start at the root of their host.
      const registry = yield* registryOf(process.cwd())
      return (yield* fetchJson(`${packageName}/${channel}`, registry, Versioned)).version
    }
    case "choco": {
      // Already percent-encoded: the filter reads Id eq 'kestrune' and IsLatestVersion.
      const query = `$filter=Id%20eq%20%27${programName}%27%20and%20IsLatestVersion&$select=Version`
      const accept = "application/json;odata=verbose"
      const packages = yield* fetchJson(`/api/v2/Packages?${query}`, server.chocolatey, Packages, accept)
      return packages.d.results[0].Version
    }
    case "scoop": {
      const path = `/ScoopInstaller/Main/master/bucket/${programName}.json`
      return (yield* fetchJson(path, server.rawFiles, Versioned)).version
    }
    // Serves curl, but also yarn and unknown, which can't be upgraded here yet still get a
    // version. A tag "v1.2.3" becomes "1.2.3".
    default: {
      const path = `/repos/${server.organisation}/${programName}/releases/latest`
      return (yield* fetchJson(path, server.sourceApi, Tagged)).tag_name.replace(/^v/, "")
    }
  }
})

/**
 * Two retries make at most three requests, and the minute covers them all together with reading
 * the body.
 */
const fetchJson = <Document>(
  path: string,
  base: string,
  schema: Schema.Codec<Document, unknown>,
  accept = "application/json"
) =>
  HttpClient.HttpClient.use((client) =>
    client
      .pipe(HttpClient.filterStatusOk, HttpClient.retryTransient({ times: 2 }))
      .execute(HttpClientRequest.get(new URL(path, base), { headers: { accept } }))
  ).pipe(Effect.flatMap(HttpClientResponse.schemaBodyJson(schema)), Effect.timeout("1 minute"))
