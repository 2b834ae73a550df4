// How each way of installing brings the server to another version.

import { createHash } from "node:crypto"
import { dirname } from "node:path/posix"
import { Effect } from "effect"
import { HttpClientRequest } from "effect/http"
import type { ServerRelease } from "#common/release.ts"
import { published } from "#server/config/installation/latest.ts"
import { findFormula, type InstallationMethod, packageName, programName } from "#server/config/installation/method.ts"
import { run } from "#server/config/installation/run.ts"

/** Answers how the last command has ended, or nothing where there is none. */
export const runUpgrade = Effect.fnUntraced(function* (
  method: InstallationMethod,
  target: string,
  server: ServerRelease
) {
  switch (method) {
    case "curl":
      return yield* runInstallScript(target, server)
    case "npm":
    case "pnpm":
    case "bun":
      return yield* run([method, "install", "-g", `${packageName}@${target}`])
    case "brew":
      return yield* upgradeFormula(server)
    case "choco":
      return yield* run(["choco", "upgrade", programName, `--version=${target}`, "-y"])
    case "scoop":
      return yield* run(["scoop", "install", `${programName}@${target}`])
    default:
      return undefined
  }
})

/** The script is run only when it is the one whose checksum is published. */
const runInstallScript = Effect.fnUntraced(function* (target: string, server: ServerRelease) {
  const script = yield* download(server.installScript)
  const published = (yield* download(server.installScriptChecksum)).toString().trim().split(/\s/)[0]
  if (createHash("sha256").update(script).digest("hex") !== published?.toLowerCase()) {
    return yield* Effect.fail(new Error("The install script is not the published one"))
  }
  const shell = (yield* run(["bash", "--version"])).text === "" ? "sh" : "bash"
  return yield* run([shell], { input: script, env: { VERSION: target } })
})

const download = (address: string) =>
  HttpClientRequest.get(address).pipe(
    published,
    Effect.flatMap((response) => response.arrayBuffer),
    Effect.map((bytes) => Buffer.from(bytes))
  )

const upgradeFormula = Effect.fnUntraced(function* (server: ServerRelease) {
  const env = { HOMEBREW_NO_AUTO_UPDATE: "1" }
  const formula = yield* findFormula(server)
  if (formula !== programName) {
    const tap = dirname(formula)
    const tapped = yield* run(["brew", "tap", tap], { env })
    if (tapped.code !== 0) return tapped
    const folder = (yield* run(["brew", "--repo", tap], { env })).text.trim()
    const pulled = folder === "" ? undefined : yield* run(["git", "pull", "--ff-only"], { env, cwd: folder })
    if (pulled && pulled.code !== 0) return pulled
  }
  return yield* run(["brew", "upgrade", formula], { env })
})
