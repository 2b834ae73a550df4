// The programs that npm can't bring. Root on Debian gets them installed; anybody else is told the one command.

import { spawnSync } from "node:child_process"
import { existsSync } from "node:fs"
import { findBrowser } from "#desktop/host/machine.ts"
import { DEBIAN_TEX_PACKAGES } from "#desktop/local/tex/failure.ts"

type Need = keyof typeof needs

const needs = {
  browser: { what: "Chromium, Chrome or Edge", isThere: () => findBrowser() !== undefined, packages: ["chromium"] },
  tex: { what: "TeX Live with Chinese to compile LaTeX", isThere: hasTex, packages: DEBIAN_TEX_PACKAGES },
  zsh: { what: "zsh", isThere: () => succeeds("zsh", "--version"), packages: ["zsh"] }
}

/** Installs them all at once, and answers whether they are there afterwards. */
export function provide(...wanted: Need[]) {
  const missing = () => wanted.map((need) => needs[need]).filter(({ isThere }) => !isThere())
  const packages = missing().flatMap((need) => need.packages)
  if (packages.length === 0) return true
  const isDebian = existsSync("/etc/debian_version")
  const install = ["install", "--yes", "--no-install-recommends", ...packages]

  if (isDebian && process.getuid?.() === 0) {
    console.error(`Installing the Debian packages: ${packages.join(", ")} ...`)
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
    for (const args of [["update"], install])
      spawnSync("apt-get", args, { env, stdio: ["ignore", "ignore", "inherit"] })
  }
  const what = missing().map((need) => need.what)
  if (what.length === 0) return true
  const advice = isDebian ? `Run: sudo apt-get ${install.join(" ")}` : "Please install it."
  console.error(`Quorvel needs ${what.join(", and ")}. ${advice}`)
  return false
}

export function hasTex() {
  return succeeds("xelatex", "--version") && succeeds("kpsewhich", "ctexart.cls", "pzdr.tfm", "lmodern.sty")
}

function succeeds(program: string, ...args: string[]) {
  return spawnSync(program, args).status === 0
}

// As a command it provides what the tests need. Those that need TeX or zsh are skipped without it.
if (import.meta.main && !provide("browser", "tex", "zsh") && !needs.browser.isThere()) process.exit(1)
