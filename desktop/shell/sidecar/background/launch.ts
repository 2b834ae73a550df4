// Runs the agent server as a service in the background, in place of a process of this app.

import { write } from "#desktop/shell/log/log.ts"
import { installCli, run, shippedCli } from "#desktop/shell/sidecar/background/program.ts"
import { startAccountCli } from "#desktop/shell/sidecar/background/service.ts"
import type { Launch } from "#desktop/shell/sidecar/supervisor.ts"

interface BackgroundInput {
  packaged: boolean
  resources: string
  userDataPath: string
  secrets: () => Record<string, string>
}

/** A setting of the build: "v2" for the service. */
export const SIDECAR_VERSION = process.env["SIDECAR_VERSION"]

export function startBackgroundCli({ packaged, resources, userDataPath, secrets }: BackgroundInput): Launch {
  return async (account, own) => {
    const shipped = shippedCli(resources)
    write("utility", "v2 CLI executable resolved", { path: shipped, packaged })
    const version = await run(shipped, ["--version"])
    const program = packaged ? await installCli(shipped, version, userDataPath) : shipped
    const connection = await startAccountCli({ program, userDataPath, account, secrets: secrets() }, own)
    // It has been started when it answers.
    return { connection, healthy: async () => undefined }
  }
}
