// Runs the upgrade for each installation method.

import { createHash } from "node:crypto"
import { dirname } from "node:path/posix"
import { Effect } from "effect"
import type { ServerRelease } from "#common/release.ts"
import { findFormula, type InstallationMethod, packageName, programName } from "#server/config/installation/method.ts"
import { runCommand, runInstaller } from "#server/config/installation/run.ts"
import { secureFetch } from "#server/runtime/secure-fetch.ts"

/** Returns the result of the last command, or undefined if the method can't upgrade. */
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
      return yield* runInstaller([method, "install", "-g", `${packageName}@${target}`])
    case "brew":
      // Homebrew gets no target: it installs the version that the formula names.
      return yield* upgradeFormula(server)
    case "choco":
      return yield* runInstaller(["choco", "upgrade", programName, `--version=${target}`, "-y"])
    case "scoop":
      return yield* runInstaller(["scoop", "install", `${programName}@${target}`])
    // Reached by yarn and unknown. Installation.upgrade treats undefined as a failure.
    default:
      return undefined
  }
})

/** Runs the install script, but only if it matches the published checksum. */
const runInstallScript = Effect.fnUntraced(function* (target: string, server: ServerRelease) {
  // The bytes that are hashed are the same ones that the shell receives later, with no second
  // download in between.
  const script = yield* downloadSecurely(server.installScript)
  // Takes the first word, so "ab12  install" gives "ab12". An empty file gives an empty string,
  // which no digest equals.
  const publishedChecksum = (yield* downloadSecurely(server.installScriptChecksum)).toString().trim().split(/\s/)[0]
  if (createHash("sha256").update(script).digest("hex") !== publishedChecksum?.toLowerCase()) {
    return yield* Effect.fail(new Error("The install script is not the published one"))
  }
  // If bash can't be started, its output is empty and sh takes over.
  const shell = (yield* runCommand(["bash", "--version"])).stdout === "" ? "sh" : "bash"
  // The shell reads the script from its standard input, so the version travels in a variable.
  return yield* runInstaller([shell], { input: script, env: { VERSION: target } })
})

const downloadSecurely = (address: string) =>
  Effect.tryPromise(async () => {
    const { body } = await secureFetch(address, AbortSignal.timeout(downloadLimitMs))
    const chunks: Uint8Array[] = []
    // Counted while reading, so an oversized body is given up at the chunk that crosses the limit.
    // Exactly 1,048,576 bytes still pass, and a missing body gives an empty buffer.
    let size = 0
    for await (const chunk of body ?? []) {
      size += chunk.length
      if (size > maxScriptBytes) throw new Error(`${address} is too long for an install script`)
      chunks.push(chunk)
    }
    return Buffer.concat(chunks)
  })

const downloadLimitMs = 60_000
const maxScriptBytes = 1024 * 1024

const upgradeFormula = Effect.fnUntraced(function* (server: ServerRelease) {
  // Stops brew from updating itself and its taps first, so the project's tap is pulled by hand
  // below.
  const env = { HOMEBREW_NO_AUTO_UPDATE: "1" }
  const formula = yield* findFormula(server)
  if (formula !== programName) {
    // Turns "organisation/tap/kestrune" into "organisation/tap". The posix dirname is used since
    // formula names have forward slashes on every platform.
    const tap = dirname(formula)
    const tapResult = yield* runCommand(["brew", "tap", tap], { env })
    // Returning early hands this step's exit code to the caller, and brew upgrade never runs on a
    // stale tap.
    if (tapResult.code !== 0) return tapResult
    const folder = (yield* runCommand(["brew", "--repo", tap], { env })).stdout.trim()
    // Without a folder the pull is skipped and the upgrade still tried. A clone that has diverged
    // makes the pull fail instead of creating a merge.
    const pullResult = folder === "" ? undefined : yield* runCommand(["git", "pull", "--ff-only"], { env, cwd: folder })
    if (pullResult && pullResult.code !== 0) return pullResult
  }
  return yield* runInstaller(["brew", "upgrade", formula], { env })
})
