// The programs that npm can't bring. Root on Debian gets them installed; anybody else is told the one command.

import { spawnSync } from "node:child_process"
import { existsSync } from "node:fs"
import { findBrowser } from "#desktop/host/machine.ts"

const needs = {
  browser: { what: "Chromium, Chrome or Edge", isThere: () => findBrowser() !== undefined, packages: ["chromium"] }
}

/** Answers whether it is there afterwards. */
export function provide(need: keyof typeof needs) {
  const { what, isThere, packages } = needs[need]
  if (isThere()) return true
  const isDebian = existsSync("/etc/debian_version")
  const install = ["install", "--yes", "--no-install-recommends", ...packages]

  if (isDebian && process.getuid?.() === 0) {
    console.error(`Installing the Debian packages: ${packages.join(", ")} ...`)
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
    for (const args of [["update"], install])
      spawnSync("apt-get", args, { env, stdio: ["ignore", "ignore", "inherit"] })
    if (isThere()) return true
  }
  console.error(`Quorvel needs ${what}. ${isDebian ? `Run: sudo apt-get ${install.join(" ")}` : "Please install it."}`)
  return false
}

// As a command it provides what the tests need.
if (import.meta.main && !provide("browser")) process.exit(1)
