// Implements `npm run dev`: hot-reloads changed pages, and restarts the program after any other change.

import { watch } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { createServer } from "vite"
import { serverFlags } from "#common/node/server-flags.ts"
import { buildChanged } from "#scripts/build/build.ts"
import { wantsWindow } from "#scripts/desktop/open.ts"
import { run } from "#scripts/run.ts"
import { say } from "./texts.mjs"

const root = join(import.meta.dirname, "..")
const args = process.argv.slice(2)
const hasWindow = wantsWindow(args)
/** Debounces changes, because an editor may save several files at once. */
const SETTLE_MS = 200

process.env["VITE_SERVER_URL"] ??= "http://127.0.0.1:4777"
const pages = await (await createServer({ configFile: join(root, "vite.config.ts") })).listen()
const pagesUrl = pages.resolvedUrls!.local[0]!
if (!hasWindow) console.error(say("openInBrowser", { address: pagesUrl }))

let change = Promise.withResolvers<"changed">()
for (const folder of ["common", "server", "desktop"]) {
  watch(join(root, folder), { recursive: true }, (_, name) => {
    if (name && /(?<!\.test)\.(ts|js|css|html|md)$/.test(name)) change.resolve("changed")
  })
}

for (;;) {
  change = Promise.withResolvers()
  const program = await start().catch((error: Error) => console.error(`${error.message} Waiting for a change.`))
  const end = await Promise.race([change.promise, ...(program ? [program.ended] : [])])
  // Exit code 0 means that the user has quit. After a failure, wait for a change that corrects it.
  if (end === 0) break
  await change.promise
  program?.end()
  await Promise.all([program?.ended, sleep(SETTLE_MS)])
}
process.exit()

async function start() {
  const server = [join(root, "server/main.ts"), "--cors", pagesUrl]
  if (!hasWindow) return run(process.execPath, [...serverFlags, ...server, ...args])
  await buildChanged(["server", "desktop"])
  const env = { ...process.env, ELECTRON_RENDERER_URL: pagesUrl }
  return run(process.execPath, [join(root, "scripts/desktop/open.ts"), root, ...args], { env })
}
