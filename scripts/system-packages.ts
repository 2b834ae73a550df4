// The programs that npm can't bring. Root on Debian gets them installed; anybody else is told the one command.

import { spawnSync } from "node:child_process"
import { existsSync, readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { findBrowser } from "#desktop/host/machine.ts"
import { DEBIAN_TEX_PACKAGES } from "#desktop/local/tex/failure.ts"
import { say } from "./texts.mjs"

type Need = keyof typeof needs

const system = existsSync("/etc/os-release") ? readFileSync("/etc/os-release", "utf8") : ""
/** Its Chromium is a snap, which may not write to the hidden folder that holds the app's data. */
const isUbuntu = /^ID=ubuntu$/m.test(system)
/** Chromium without its windows, in which the tests of the pages need a sixth less of the processor. */
export const headlessShell = "/usr/bin/chromium-headless-shell"
const needs = {
  browser: { isThere: () => findBrowser() !== undefined, packages: isUbuntu ? [] : ["chromium"] },
  tex: { isThere: hasTex, packages: DEBIAN_TEX_PACKAGES },
  zsh: { isThere: () => succeeds("zsh", "--version"), packages: ["zsh"] },
  shell: {
    isThere: () => !/^ID=debian$/m.test(system) || existsSync(headlessShell),
    packages: ["chromium-headless-shell"]
  }
}
/** The system's own updates, which run after each start of the computer, hold the lock for minutes. */
const LOCK_LIMIT_MS = 600_000

/** Installs them all at once, and answers whether they are there afterwards. */
export async function provide(...wanted: Need[]) {
  const missing = () => wanted.filter((need) => !needs[need].isThere())
  const packages = missing().flatMap((need) => needs[need].packages)
  const isDebian = existsSync("/etc/debian_version")
  const install = ["install", "--yes", "--no-install-recommends", ...packages]

  if (packages.length > 0 && isDebian && process.getuid?.() === 0) {
    console.error(say("installingPrograms", { packages: packages.join(", ") }))
    await apt(["update"])
    await apt(install)
  }
  const left = missing()
  if (left.length === 0) return true
  const byCommand =
    isDebian && packages.length > 0 && say("runCommand", { command: `sudo apt-get ${install.join(" ")}` })
  const byHand = isUbuntu && left.includes("browser") && say("installChrome")
  const advice = [byCommand, byHand].filter(Boolean).join(" ") || say("pleaseInstall")
  console.error(say("needed", { programs: left.map((need) => say(need)).join(", "), advice }))
  return false
}

/** Waits while another program holds a lock. apt-get's own option for that doesn't cover the lock of "update". */
async function apt(args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
  const limit = Date.now() + LOCK_LIMIT_MS
  for (let isTold = false; ; isTold = true) {
    const { stderr } = spawnSync("apt-get", args, { env, encoding: "utf8", stdio: ["ignore", "ignore", "pipe"] })
    const isLocked = /\/lock\b/.test(stderr)
    if (!isLocked || Date.now() > limit) return void process.stderr.write(stderr)
    if (!isTold) console.error(say("updatesRunning"))
    await sleep(2000)
  }
}

export function hasTex() {
  return succeeds("xelatex", "--version") && succeeds("kpsewhich", "ctexart.cls", "pzdr.tfm", "lmodern.sty")
}

function succeeds(program: string, ...args: string[]) {
  return spawnSync(program, args).status === 0
}

// As a command it provides what the tests need. Those that need TeX or zsh are skipped without it.
if (import.meta.main && !(await provide("browser", "tex", "zsh", "shell")) && !needs.browser.isThere()) process.exit(1)
