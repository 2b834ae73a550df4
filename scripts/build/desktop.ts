// Bundles the main process, the scripts that it starts, and its plugin for the agent server.

import { copyFileSync, cpSync, mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { basename, join } from "node:path"
import { build } from "rolldown"
import sharp from "sharp"
import { serverFlags } from "#common/node/server-flags.ts"
import { release } from "#common/release.ts"
import { recordPackages } from "#scripts/build/licences.ts"
import { removeOldFiles } from "#scripts/build/old-files.ts"
import { settings } from "#scripts/build/settings.ts"

const root = join(import.meta.dirname, "../..")
const dist = join(root, "dist")
const plugin = join(dist, "resources/quorvel")

const bundles = [
  { input: "desktop/main.ts", dir: join(dist, "desktop"), name: "main.mjs", format: "esm" },
  { input: "desktop/shell/sidecar/entry.ts", dir: join(dist, "desktop"), name: "sidecar.mjs", format: "esm" },
  { input: "desktop/local/main.ts", dir: join(dist, "desktop"), name: "local.mjs", format: "esm" },
  {
    input: "desktop/local/knowledge/parse/entry.ts",
    dir: join(dist, "desktop"),
    name: "parse-worker.mjs",
    format: "esm"
  },
  // A preload script must be a single CommonJS file that requires nothing but Electron.
  { input: "desktop/shell/bridge/preload.ts", dir: join(dist, "desktop"), name: "preload.cjs", format: "cjs" },
  {
    input: "desktop/workbench/injected/bridge/preload.ts",
    dir: join(dist, "desktop"),
    name: "product-preload.cjs",
    format: "cjs"
  },
  ...[join(dist, "desktop"), plugin].map(
    (dir) => ({ input: "desktop/cloud/import/worker/entry.ts", dir, name: "import-worker.mjs", format: "esm" }) as const
  ),
  { input: "desktop/plugin/plugin.ts", dir: plugin, name: "plugin.js", format: "esm" }
] as const

const packages = recordPackages("desktop")
const startedAt = Date.now()
for (const { input, dir, name, format } of bundles) {
  await build({
    cwd: root,
    input,
    platform: "node",
    external: ["electron", "@lydell/node-pty"],
    plugins: [packages],
    checks: { configurationFieldConflict: false },
    // The default build of jsonc-parser loads its own files in a way that bundlers can't follow.
    resolve: { mainFields: ["module", "main"] },
    transform: { target: "node24", typescript: { onlyRemoveTypeImports: false }, define: settings },
    output: { dir, format, entryFileNames: name, chunkFileNames: "[name]-[hash].mjs" }
  })
}
await buildInjected("desktop/workbench/injected", "desktop/injected")
// Converting the scripts of `desktop/host` at each start would take a quarter of a second.
await buildInjected("desktop/host/page/script", "host/script")
await build({
  cwd: root,
  input: "desktop/host/page/frame/main.ts",
  platform: "browser",
  output: { dir: join(dist, "host/frame"), entryFileNames: "[name].js", chunkFileNames: "[name].js" }
})
cpSync(join(root, "node_modules/pdfjs-dist/cmaps"), join(dist, "desktop/cmaps"), { recursive: true })
cpSync(join(root, "desktop/plugin/skills"), join(plugin, "skills"), { recursive: true })
writeFileSync(join(plugin, "package.json"), JSON.stringify({ type: "module" }))
// The agent server's command line as a program, which the app can run in the background. An installer replaces it with
// one that needs no Node.
const here = '"$(dirname "$0")'
const node = [`${here}/../../node_modules/node/bin/node"`, ...serverFlags].join(" ")
const program = `#!/bin/sh\nexec ${node} ${here}/../main.js" "$@"\n`
writeFileSync(join(dist, "resources/kestrune"), program, { mode: 0o755 })

if (release?.downloads) {
  // The update client looks for this file in the resources of an installed app. JSON is valid YAML.
  const feed = { provider: "generic", url: release.downloads, channel: release.channel, updaterCacheDirName: "quorvel" }
  writeFileSync(join(dist, "resources/app-update.yml"), JSON.stringify(feed))
}

// Windows can't use an SVG as their icon.
await sharp(join(root, "renderer/public/favicon.svg"), { density: 1000 })
  .resize(256)
  .toFile(join(dist, "desktop/icon.png"))

for (const name of ["desktop", "host", "resources"]) removeOldFiles(join(dist, name), startedAt)

/** A script for a foreign web page is built as a single file, because it can't import anything there. Style sheets are copied. */
async function buildInjected(folder: string, target: string) {
  const dir = join(dist, target)
  mkdirSync(dir, { recursive: true })
  for (const name of readdirSync(join(root, folder))) {
    if (name.endsWith(".css")) copyFileSync(join(root, folder, name), join(dir, name))
    if (!name.endsWith(".ts") || name === "contract.ts") continue
    await build({
      cwd: root,
      input: join(folder, name),
      platform: "browser",
      transform: { target: "chrome140" },
      output: { file: join(dir, `${basename(name, ".ts")}.js`), format: "iife", name: "run" }
    })
  }
}
