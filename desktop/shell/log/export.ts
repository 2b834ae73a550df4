// Exports the files for a bug report: the logs of the desktop and the agent server.

import { existsSync } from "node:fs"
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises"
import { dirname, join, relative } from "node:path"
import { app, netLog, shell } from "electron"
import { userFolder } from "#desktop/shell/files/user-folder.ts"
import { logFailure, redact, timeStamp, write } from "#desktop/shell/log/log.ts"

interface ArchiveEntry {
  name: string
  bytes: Buffer
}

const MAX_AGE_MS = 3 * 24 * 60 * 60 * 1000
const MAX_FILE_BYTES = 50 * 1024 * 1024
const LOG = /\.(log|netlog)$/

/** `runFolder` is the log folder of the current run. */
export function createDebugExport(runFolder: string, serverLogFolders: () => string[]) {
  const logs = dirname(runFolder)
  const netLogPath = join(runFolder, "network.netlog")
  const startNetLog = () => netLog.startLogging(netLogPath, { maxFileSize: 20 * 1024 * 1024 })

  async function exportDebugLogs() {
    // The file is incomplete until the recording has stopped.
    const wasRecording = netLog.currentlyLogging
    if (wasRecording) await netLog.stopLogging().catch(logFailure("network", "failed to stop net log"))
    try {
      const output = join(userFolder("downloads"), `kestrune-debug-${timeStamp()}.zip`)
      write("main", "exporting debug logs", { output })
      await mkdir(dirname(output), { recursive: true })
      await writeFile(output, await zip(await collectEntries()), { mode: 0o600 })
      shell.showItemInFolder(output)
      return output
    } finally {
      if (wasRecording) await startNetLog().catch(logFailure("network", "failed to restart net log"))
    }
  }

  async function collectEntries() {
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
      currentRun: runFolder,
      // The dumps themselves hold parts of the memory, and so perhaps keys and texts of the user.
      crashDumps: { folder: crashDumps, recent: (await recentFiles(crashDumps)).map(({ name }) => name) },
      serverLogs,
      netLog: netLogPath
    }
    const collected = await Promise.all([
      collectFolder(logs, "desktop"),
      ...serverLogs.map((folder, index) => collectFolder(folder, `server-${index + 1}`))
    ])
    return [{ name: "manifest.json", bytes: Buffer.from(JSON.stringify(manifest, null, 2)) }, ...collected.flat()]
  }

  return { exportDebugLogs, startNetLog }
}

/** Returns the recent logs of a folder. Whatever else lies there, such as a heap snapshot, may hold anything. */
async function collectFolder(folder: string, prefix: string) {
  const logs = (await recentFiles(folder)).filter(({ name, size }) => LOG.test(name) && size <= MAX_FILE_BYTES)
  return Promise.all(
    logs.map(async ({ name }): Promise<ArchiveEntry> => ({
      name: `${prefix}/${name}`,
      // The network log and the server's log were not redacted when they were written.
      bytes: Buffer.from(redact(await readFile(join(folder, name), "utf8")))
    }))
  )
}

async function recentFiles(folder: string) {
  if (!existsSync(folder)) return []
  const items = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = await Promise.all(
    items
      .filter((item) => item.isFile())
      .map(async (item) => {
        const path = join(item.parentPath, item.name)
        const { mtimeMs, size } = await stat(path)
        return { name: relative(folder, path).replaceAll("\\", "/"), mtimeMs, size }
      })
  )
  return files.filter(({ mtimeMs }) => mtimeMs >= Date.now() - MAX_AGE_MS)
}

/** Packs the files into a ZIP archive in memory. */
async function zip(entries: readonly ArchiveEntry[]) {
  // Few runs export anything, so the library isn't loaded at the start.
  const { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } = await import("@zip.js/zip.js/lib/zip-core-native.js")
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
  await Promise.all(entries.map(({ name, bytes }) => writer.add(name, new Uint8ArrayReader(bytes))))
  return writer.close()
}
