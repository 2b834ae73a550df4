import { app, type UtilityProcess, utilityProcess } from "electron"
import { utilityServerFlags } from "#common/node/server-flags.ts"
import { killTreeOnWindows } from "#common/node/taskkill.ts"
import { userFolder } from "#desktop/shell/files/user-folder.ts"
import { write } from "#desktop/shell/log/log.ts"
import { logErrorOutput, startSidecar } from "#desktop/shell/sidecar/child.ts"
import type { Spawn } from "#desktop/shell/sidecar/launch.ts"
import type { SidecarCommand } from "#desktop/shell/sidecar/message.ts"
import { workingDirectory } from "#desktop/shell/sidecar/working-directory.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { pageOrigin } from "#desktop/shell/window/page/address.ts"

const SIDECAR_SERVICE_NAME = "Quorvel agent server"

const runningServers = new Set<UtilityProcess>()

/** Tells running servers about a proxy that was just switched on. Later ones read it from the environment. */
export function tellServersOfProxy(address: string) {
  for (const child of runningServers) child.postMessage({ type: "proxy", address } satisfies SidecarCommand)
}

/**
 * Starts agent servers as utility processes with the folders of their account. `secrets` are for the server's plugins.
 */
export function createSpawn(entryPath: string, userDataPath: string, secrets: () => Record<string, string>): Spawn {
  app.on("child-process-gone", (_, { type, name, reason, exitCode }) => {
    if (type === "Utility" && name === SIDECAR_SERVICE_NAME)
      logErrorOutput(`utility process gone reason=${reason} exitCode=${exitCode}`)
  })

  return (address, account) => {
    const storage = accountStorage(userDataPath, account)
    const child = utilityProcess.fork(entryPath, [], {
      cwd: workingDirectory(userFolder("documents"), storage),
      env: { ...process.env, ...storage.environment },
      execArgv: utilityServerFlags,
      serviceName: SIDECAR_SERVICE_NAME,
      stdio: "pipe"
    })
    runningServers.add(child)
    child.once("exit", () => runningServers.delete(child))
    child.once("spawn", () => write("utility", "sidecar spawned", { pid: child.pid }))
    const startOptions = { pageOrigin: pageOrigin(), userDataPath, environment: secrets() }
    const command = { type: "start", ...address, ...startOptions } as const
    return startSidecar(child, () => terminate(child), command, entryPath)
  }
}

/** Kills the process immediately. Electron's `kill` sends SIGTERM, which a hanging or suspended process may ignore. */
function terminate(child: UtilityProcess) {
  try {
    if (child.pid === undefined) child.kill()
    else if (process.platform === "win32") void killTreeOnWindows(child.pid)
    else process.kill(child.pid, "SIGKILL")
  } catch (error) {
    logErrorOutput(`utility process could not be killed: ${String(error)}`)
  }
}
