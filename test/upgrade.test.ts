import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { eventually } from "#test/programs.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startServer } from "#test/server.ts"

/**
 * Waits until the server has ended, and then prints: writing to a pipe whose reader is gone would end the installer.
 */
const npm = `#!/bin/sh
  cd "\${0%/*}"
  [ "$1" = list ] && exec echo kestrune-ai@1.0.0
  echo begun >> calls
  while kill -0 $PPID; do sleep 0.05; done
  echo 正在安装
  echo "installed $3" >> calls`

it.live("an upgrade completes even if the server ends before it", () =>
  Effect.gen(function* () {
    const folder = scratchFolder({ npm }, 0o755)
    const calls = () => (existsSync(join(folder, "calls")) ? readFileSync(join(folder, "calls"), "utf8") : "")
    const address = "http://127.0.0.1:1"
    const names = ["sourceApi", "rawFiles", "homebrew", "chocolatey", "installScript", "installScriptChecksum"]
    const release = {
      channel: "latest",
      server: { organisation: "lab", ...Object.fromEntries(names.map((name) => [name, address])) }
    }
    const { request, process: server } = yield* startServer({
      model: address,
      environment: { PATH: `${folder}:/usr/bin:/bin`, QUORVEL_RELEASE: JSON.stringify(release) }
    })
    request("POST", "/global/upgrade", { target: "2.0.0" }).catch(() => undefined)
    yield* eventually(() => calls() !== "")
    server().kill("SIGTERM")
    yield* eventually(() => calls() === "begun\ninstalled kestrune-ai@2.0.0\n")
  }).pipe(Effect.scoped)
)
