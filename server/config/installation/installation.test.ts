import { createHash } from "node:crypto"
import { once } from "node:events"
import { existsSync, readFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { Effect, References } from "effect"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { Installation } from "#server/config/installation/installation.ts"
import type { InstallationMethod } from "#server/config/installation/method.ts"
import { scratchFolder } from "#test/scratch.ts"
import { createLink, skipWithout } from "#test/skip.ts"

afterEach(() => vi.unstubAllEnvs())

const installScript = Buffer.from(`printf '%s 论文' "$VERSION" > "$HOME/installed"`)
const sha256 = (of: Buffer) => createHash("sha256").update(of).digest("hex")

/** A fake computer that only has these programs, which record their calls, and a fake site with all releases. */
async function computer(programs: Record<string, string> = {}, { checksum = sha256(installScript) } = {}) {
  if (Object.keys(programs).length > 0) skipWithout("a Unix shell")
  const play = ([name, part]: [string, string]) =>
    [name, `#!/bin/sh\nPATH=/usr/bin:/bin\necho "${name} $*" >> "$HOME/calls"\n${part}\n`] as const
  const home = scratchFolder(Object.fromEntries(Object.entries({ sh: `exec /bin/sh`, ...programs }).map(play)), 0o755)
  vi.stubEnv("PATH", home)
  vi.stubEnv("HOME", home)

  const pages: Record<string, unknown> = {
    "/npm/kestrune-ai/latest": { version: "1.0.1" },
    "/api/formula/kestrune.json": { versions: { stable: "1.0.2" } },
    "/api/v2/Packages": { d: { results: [{ Version: "1.0.3" }] } },
    "/ScoopInstaller/Main/master/bucket/kestrune.json": { version: "1.0.4" },
    "/repos/lab/kestrune/releases/latest": { tag_name: "v1.0.5" }
  }
  const site = createServer(({ url = "" }, response) => {
    if (url === "/install") return response.end(installScript)
    if (url === "/install.sha256") return response.end(`${checksum}  install\n`)
    const page = pages[url.replace(/\?.*/, "")]
    response.writeHead(page ? 200 : 404).end(JSON.stringify(page))
  }).listen(0, "127.0.0.1")
  await once(site, "listening")
  onTestFinished(() => void site.close().closeAllConnections())
  const at = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  vi.stubEnv("npm_config_registry", `${at}/npm`)

  const server = {
    organisation: "lab",
    sourceApi: at,
    rawFiles: at,
    homebrew: at,
    chocolatey: at,
    installScript: `${at}/install`,
    installScriptChecksum: `${at}/install.sha256`
  }
  const use = <A, E>(work: (installation: Installation["Service"]) => Effect.Effect<A, E>, program = "/opt/kestrune") =>
    Installation.use(work).pipe(
      Effect.provide(Installation.layerFor({ server, program })),
      Effect.provideService(References.MinimumLogLevel, "None"),
      Effect.runPromise
    )
  const read = (name: string) => (existsSync(join(home, name)) ? readFileSync(join(home, name), "utf8") : "")
  return { use, calls: () => read("calls").split("\n").slice(0, -1), installed: () => read("installed") }
}

const lists = (name: string) => `echo "└── ${name}@1.0.0"`

test.each([
  ["the install script's folder", "/home/李/.kestrune/bin/kestrune", { npm: lists("kestrune-ai") }, "curl", 0],
  ["two that have it", "/opt/kestrune", { npm: lists("kestrune-ai"), pnpm: lists("kestrune-ai") }, "npm", 1],
  [
    "a path that names one",
    "/opt/Homebrew/kestrune",
    { npm: lists("kestrune-ai"), brew: lists("kestrune") },
    "brew",
    1
  ],
  ["one that lists it and fails", "/opt/kestrune", { npm: `${lists("kestrune-ai")}; exit 1` }, "npm", 1],
  ["others only", "/opt/kestrune", { npm: lists("kestrel"), yarn: "exit 1" }, "unknown", 2]
])("the installation is recognised by %s", async (_, program, programs, method, calls) => {
  const own = await computer(programs)
  expect([await own.use(({ method }) => method(), program), own.calls().length]).toEqual([method, calls])
})

test("a package manager is recognised behind a link in the install script's folder", async () => {
  const home = scratchFolder({ ".local/lib/node_modules/kestrune-ai/main.js": "", ".local/bin/npm": "" })
  const link = join(home, ".local/bin/kestrune")
  createLink("../lib/node_modules/kestrune-ai/main.js", link)
  const own = await computer({ npm: lists("kestrune-ai") })
  expect(await own.use(({ method }) => method(), link)).toBe("npm")
})

test.each<[InstallationMethod, string]>([
  ["npm", "1.0.1"],
  ["brew", "1.0.2"],
  ["choco", "1.0.3"],
  ["scoop", "1.0.4"],
  ["yarn", "1.0.5"]
])("finds the newest version for %s where it is published", async (method, version) => {
  expect(await (await computer()).use(({ latest }) => latest(method))).toBe(version)
})

const ofTap = `[ "$*" = "list --formula lab/tap/kestrune" ] && echo kestrune`
test("reads the version of a formula from the project's tap, and updates the tap before the upgrade", async () => {
  const info = `{"formulae":[{"versions":{"stable":"1.0.6"}}]}`
  const own = await computer({
    brew: `${ofTap}; [ $1 = info ] && echo '${info}'; [ $1 = --repo ] && pwd; true`,
    git: ""
  })
  expect(await own.use(({ latest }) => latest("brew"))).toBe("1.0.6")
  const before = own.calls().length
  await own.use(({ upgrade }) => upgrade("brew", "1.0.6"))
  expect(own.calls().slice(before + 1)).toEqual([
    "brew tap lab/tap",
    "brew --repo lab/tap",
    "git pull --ff-only",
    "brew upgrade lab/tap/kestrune"
  ])

  const offline = await computer({ brew: `${ofTap}; [ $1 != tap ]` })
  const upgraded = offline.use(({ upgrade }) => upgrade("brew", "1.0.6"))
  await expect(upgraded).rejects.toThrow("Upgrade failed for brew (exit code 1).")
  expect(offline.calls().at(-1)).toBe("brew tap lab/tap")
})

test.each<[InstallationMethod, string, string, string]>([
  ["npm", "exit 243", "npm install -g kestrune-ai@2.0.0", "Upgrade failed for npm (exit code 243)."],
  ["choco", "exit 1", "choco upgrade kestrune --version=2.0.0 -y", "not running from an elevated command shell"],
  ["scoop", "exit 2", "scoop install kestrune@2.0.0", "Upgrade failed for scoop (exit code 2)."],
  ["yarn", "", "", "Unknown installation method: yarn"]
])("an upgrade that %s refuses is a failure", async (method, part, command, message) => {
  const own = await computer({ [method]: part })
  await expect(own.use(({ upgrade }) => upgrade(method, "2.0.0"))).rejects.toThrow(message)
  expect(own.calls()).toEqual(command ? [command] : [])
})

test("two upgrades at once follow one another, with the user's settings of npm", async () => {
  const own = await computer({ npm: `sleep 0.1; echo "done in \${npm_config_registry##*/}" >> "$HOME/calls"` })
  await own.use(({ upgrade }) =>
    Effect.all([upgrade("npm", "2.0.0"), upgrade("npm", "2.0.0")], { concurrency: "unbounded" })
  )
  const each = ["npm install -g kestrune-ai@2.0.0", "done in npm"]
  expect(own.calls()).toEqual([...each, ...each])
})

test("the install script runs only when it is the published one", async () => {
  skipWithout("a Unix shell")
  const own = await computer()
  await own.use(({ upgrade }) => upgrade("curl", "2.0.0"))
  expect(own.installed()).toBe("2.0.0 论文")

  const tampered = await computer({}, { checksum: sha256(Buffer.from("other")) })
  await expect(tampered.use(({ upgrade }) => upgrade("curl", "2.0.0"))).rejects.toThrow("Upgrade failed for curl.")
  expect([tampered.installed(), tampered.calls()]).toEqual(["", []])
})
