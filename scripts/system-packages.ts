// Provides the programs that npm can't install. On Debian, root gets them installed; other users are shown the command.

import { spawnSync } from "node:child_process"
import { existsSync, readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { findBrowser } from "#desktop/host/machine.ts"
import { say } from "./texts.mjs"

type Need = keyof typeof needs

const osRelease = existsSync("/etc/os-release") ? readFileSync("/etc/os-release", "utf8") : ""
/** Ubuntu's Chromium is a snap, which can't write to the hidden folder with the app's data. */
const isUbuntu = /^ID=ubuntu$/m.test(osRelease)
/** A Chromium without windows, which needs a sixth less processor time for the tests of the pages. */
export const headlessShell = "/usr/bin/chromium-headless-shell"
/** What the tests compile needs no more. Users are advised to install more, for theses and the templates of journals. */
const TEX_PACKAGES = ["texlive-xetex", "texlive-lang-chinese", "texlive-fonts-recommended", "lmodern", "bubblewrap"]
const needs = {
  browser: { isInstalled: () => findBrowser() !== undefined, packages: isUbuntu ? [] : ["chromium"] },
  tex: { isInstalled: hasTex, packages: TEX_PACKAGES },
  zsh: { isInstalled: () => succeeds("zsh", "--version"), packages: ["zsh"] },
  shell: {
    isInstalled: () => !/^ID=debian$/m.test(osRelease) || existsSync(headlessShell),
    packages: ["chromium-headless-shell"]
  }
}
/** The automatic updates after each start of the computer hold the lock for minutes. */
const LOCK_LIMIT_MS = 600_000

/** Installs the missing programs, and returns whether all are available afterwards. */
export async function installMissing(...wanted: Need[]) {
  const missing = () => wanted.filter((need) => !needs[need].isInstalled())
  const packages = missing().flatMap((need) => needs[need].packages)
  const isDebian = existsSync("/etc/debian_version")
  const install = ["install", "--yes", "--no-install-recommends", ...packages]

  if (packages.length > 0 && isDebian && process.getuid?.() === 0) {
    console.error(say("installingPrograms", { packages: packages.join(", ") }))
    await apt(["update"])
    await apt(install)
  }
  const stillMissing = missing()
  if (stillMissing.length === 0) return true
  const byCommand =
    isDebian && packages.length > 0 && say("runCommand", { command: `sudo apt-get ${install.join(" ")}` })
  const byHand = isUbuntu && stillMissing.includes("browser") && say("installChrome")
  const advice = [byCommand, byHand].filter(Boolean).join(" ") || say("pleaseInstall")
  console.error(say("needed", { programs: stillMissing.map((need) => say(need)).join(", "), advice }))
  return false
}

/** Waits while another program holds a lock. The timeout option of apt-get doesn't cover the lock of "update". */
async function apt(args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
  const limit = Date.now() + LOCK_LIMIT_MS
  for (let hasExplained = false; ; hasExplained = true) {
    const { stderr } = spawnSync("apt-get", args, { env, encoding: "utf8", stdio: ["ignore", "ignore", "pipe"] })
    const isLocked = /\/lock\b/.test(stderr)
    if (!isLocked || Date.now() > limit) return void process.stderr.write(stderr)
    if (!hasExplained) console.error(say("updatesRunning"))
    await sleep(2000)
  }
}

export function hasTex() {
  return succeeds("xelatex", "--version") && succeeds("kpsewhich", "ctexart.cls", "pzdr.tfm", "lmodern.sty")
}

function succeeds(program: string, ...args: string[]) {
  return spawnSync(program, args).status === 0
}

// Run as a command, it provides what the tests need, or the part that is named. Tests that need TeX or zsh are skipped
// without it.
if (import.meta.main) {
  const named = process.argv.slice(2) as Need[]
  const hasAll = await installMissing(...(named.length > 0 ? named : (Object.keys(needs) as Need[])))
  if (!hasAll && !needs.browser.isInstalled()) process.exit(1)
}
