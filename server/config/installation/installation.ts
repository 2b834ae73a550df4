// Finds out how this server was installed, and upgrades it.

import { Context, Effect, Layer, Schema, Semaphore } from "effect"
import { FetchHttpClient, HttpClient } from "effect/http"
import { release, type ServerRelease } from "#common/release.ts"
import { publishedVersion } from "#server/config/installation/latest.ts"
import { findMethod, type InstallationMethod } from "#server/config/installation/method.ts"
import { runCommand } from "#server/config/installation/run.ts"
import { runUpgrade } from "#server/config/installation/upgrade.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { channel, version } from "#server/runtime/version.ts"

interface InstallationInfo {
  readonly version: string
  readonly latest: string
}

export class UpgradeFailedError extends Schema.TaggedError<UpgradeFailedError>()("UpgradeFailedError", {
  stderr: Schema.String
}) {
  override get message() {
    return this.stderr
  }
}

/**
 * Both values stay fixed for the life of one service: node reads them from this process, while
 * layerFor takes any others.
 */
interface Setup {
  /** Undefined if this build isn't published. Then there are no upgrades. */
  readonly server: ServerRelease | undefined
  /** The path of the program that was started. */
  readonly program: string
}

export class Installation extends Context.Service<
  Installation,
  {
    readonly info: () => Effect.Effect<InstallationInfo>
    readonly method: () => Effect.Effect<InstallationMethod>
    /** Returns the newest version. Dies if it can't be determined. */
    readonly latest: (method?: InstallationMethod) => Effect.Effect<string>
    /** Runs the installer until it has ended, which may take minutes. */
    readonly upgrade: (method: InstallationMethod, target: string) => Effect.Effect<void, UpgradeFailedError>
  }
>()("@kestrune/Installation") {
  /**
   * The replacement fetch is provided last, so it also reaches the HTTP client layer provided
   * before it. Requests then end by the limit their caller sets, such as the minute in fetchJson.
   */
  static readonly layerFor = (setup: Setup) =>
    Layer.effect(
      Installation,
      Effect.gen(() => make(setup))
    ).pipe(
      Layer.provide(FetchHttpClient.layer),
      Layer.provide(Layer.succeed(FetchHttpClient.Fetch, fetchWithoutTimeout))
    )
  /**
   * Without a release, server is undefined. The executable's own path is used if the process has
   * no script argument.
   */
  static readonly node = LayerNode.makeGlobalNode({
    service: Installation,
    layer: Installation.layerFor({ server: release?.server, program: process.argv[1] ?? process.execPath })
  })
}

/**
 * Takes the HTTP client once, so callers of the returned functions needn't provide one.
 */
function* make({ server, program }: Setup) {
  const client = yield* HttpClient.HttpClient
  // Created once per service, so all calls of its upgrade share this single permit. A second call
  // waits until the first has ended, including its start of the new version.
  const oneAtATime = Semaphore.makeUnsafe(1)
  const dieAsUnpublished = Effect.die(new Error("This build has no published versions"))

  const method = Effect.fn("Installation.method")(function* () {
    return server ? yield* findMethod(program) : "unknown"
  })

  // A given method skips the detection, which may run several package managers. Every failure, a
  // timeout included, becomes a defect, because the service's signature promises no error.
  const latest = Effect.fn("Installation.latest")(
    function* (chosenMethod?: InstallationMethod) {
      if (!server) return yield* dieAsUnpublished
      return yield* publishedVersion(chosenMethod ?? (yield* method()), { server, channel })
    },
    Effect.orDie,
    Effect.provideService(HttpClient.HttpClient, client)
  )

  // Dies whenever latest does, so an unpublished build gets no info either.
  const info = Effect.fn("Installation.info")(function* () {
    return { version, latest: yield* latest() }
  })

  const upgrade = Effect.fn("Installation.upgrade")(
    function* (method: InstallationMethod, target: string) {
      // The parameter hides the method function above: nothing is detected here, the caller
      // decides. findMethod can return yarn, but runUpgrade has no command for it, so it is
      // refused before anything runs.
      if (!server || method === "yarn" || method === "unknown") {
        return yield* new UpgradeFailedError({ stderr: `Unknown installation method: ${method}` })
      }
      // A failed download or a wrong checksum is logged here and becomes undefined, so that the
      // check below handles it like a failed installer.
      const result = yield* runUpgrade(method, target, server).pipe(
        Effect.catch((cause) => Effect.as(Effect.logWarning("upgrade failed", { method, target, cause }), undefined))
      )
      // Also true for undefined. Exit code 1 from npm gives "Upgrade failed for npm (exit code
      // 1).", while undefined leaves out the parentheses.
      if (result?.code !== 0) {
        // The installer's output is only logged.
        if (result) yield* Effect.logWarning("upgrade failed", { method, target, ...result })
        return yield* new UpgradeFailedError({ stderr: failureMessage(method, result?.code) })
      }
      yield* Effect.logInfo("upgraded", { method, target, stdout: result.stdout, stderr: result.stderr })
      // The first start of a new version is slow, so it is done now.
      yield* runCommand([program, "--version"])
    },
    // Two installers would write the same files.
    oneAtATime.withPermits(1)
  )

  return Installation.of({ info, method, latest, upgrade })
}

function failureMessage(method: InstallationMethod, code: number | undefined) {
  if (method === "choco") return "not running from an elevated command shell"
  return `Upgrade failed for ${method}${code === undefined ? "" : ` (exit code ${code})`}.`
}
