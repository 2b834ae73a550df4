// What a user sends along with a report: the logs of the desktop and the agent server, and the crash dumps.

import { mkdir, writeFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { app, netLog, shell } from "electron"
import { collectFolder, zip } from "#desktop/shell/log/archive.ts"
import { logFailure, timeStamp, write } from "#desktop/shell/log/log.ts"

/** `run` is this run's log folder. */
export function createDebugExport(run: string, serverLogFolders: () => string[]) {
  const logs = dirname(run)
  const netLogPath = join(run, "network.netlog")
  const startNetLog = () => netLog.startLogging(netLogPath, { maxFileSize: 20 * 1024 * 1024 })

  async function exportDebugLogs() {
    // The file is complete only once the recording has stopped.
    const wasRecording = netLog.currentlyLogging
    if (wasRecording) await netLog.stopLogging().catch(logFailure("network", "failed to stop net log"))
    try {
      const output = join(app.getPath("downloads"), `kestrune-debug-${timeStamp()}.zip`)
      write("main", "exporting debug logs", { output })
      await mkdir(dirname(output), { recursive: true })
      await writeFile(output, await zip(await entries()), { mode: 0o600 })
      shell.showItemInFolder(output)
      return output
    } finally {
      if (wasRecording) await startNetLog().catch(logFailure("network", "failed to restart net log"))
    }
  }

  async function entries() {
    const serverLogs = serverLogFolders()
    const crashDumps = app.getPath("crashDumps")
    const manifest = {
      generated: new Date().toISOString(),
      version: app.getVersion(),
      name: app.getName(),
      packaged: app.isPackaged,
      platform: process.platform,
      arch: process.arch,
      versions: process.versions,
      uptime: process.uptime(),
      userData: app.getPath("userData"),
      logs,
      currentRun: run,
      crashDumps,
      serverLogs,
      netLog: netLogPath
    }
    const collected = await Promise.all([
      collectFolder(logs, "desktop"),
      ...serverLogs.map((folder, index) => collectFolder(folder, `server-${index + 1}`)),
      collectFolder(crashDumps, "crashpad")
    ])
    return [{ name: "manifest.json", bytes: Buffer.from(JSON.stringify(manifest, null, 2)) }, ...collected.flat()]
  }

  return { exportDebugLogs, startNetLog }
}
