// Exports the files for a bug report: the logs of the desktop and the agent server, and the crash dumps.

import { existsSync } from "node:fs"
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises"
import { dirname, join, relative } from "node:path"
import { promisify } from "node:util"
import { crc32, deflateRaw } from "node:zlib"
import { app, netLog, shell } from "electron"
import { logFailure, redact, timeStamp, write } from "#desktop/shell/log/log.ts"

interface ArchiveEntry {
  name: string
  bytes: Buffer
}

const MAX_AGE_MS = 3 * 24 * 60 * 60 * 1000
const MAX_FILE_BYTES = 50 * 1024 * 1024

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
      const output = join(app.getPath("downloads"), `kestrune-debug-${timeStamp()}.zip`)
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

/** Returns the recent files of a folder. */
async function collectFolder(folder: string, prefix: string) {
  const entries: ArchiveEntry[] = []
  if (!existsSync(folder)) return entries
  for (const item of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!item.isFile() || item.name.endsWith(".heapsnapshot")) continue
    const path = join(item.parentPath, item.name)
    const { mtimeMs, size } = await stat(path)
    if (mtimeMs < Date.now() - MAX_AGE_MS || size > MAX_FILE_BYTES) continue
    const bytes = await readFile(path)
    entries.push({
      name: `${prefix}/${relative(folder, path).replaceAll("\\", "/")}`,
      // The network log and the server's log were not redacted when they were written.
      bytes: /\.(log|netlog)$/.test(item.name) ? Buffer.from(redact(bytes.toString())) : bytes
    })
  }
  return entries
}

/** Packs the files into a ZIP archive in memory. */
async function zip(entries: readonly ArchiveEntry[]) {
  const [version, utf8Names, deflated] = [20, 0x800, 8]
  const files: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const entry of entries) {
    const name = Buffer.from(entry.name)
    const data = await promisify(deflateRaw)(entry.bytes)
    const header = Buffer.concat([
      uint16s(version, utf8Names, deflated, ...dosTime(new Date())),
      uint32s(crc32(entry.bytes), data.length, entry.bytes.length),
      uint16s(name.length, 0)
    ])
    const file = Buffer.concat([uint32s(0x04034b50), header, name, data])
    files.push(file)
    directory.push(uint32s(0x02014b50), uint16s(version), header, uint16s(0, 0, 0), uint32s(0, offset), name)
    offset += file.length
  }
  const index = Buffer.concat(directory)
  const end = [
    uint32s(0x06054b50),
    uint16s(0, 0, entries.length, entries.length),
    uint32s(index.length, offset),
    uint16s(0)
  ]
  return Buffer.concat([...files, index, ...end])
}

// ZIP is little-endian, like all processors that the app runs on.
const uint16s = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer)
const uint32s = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)

const dosTime = (now: Date) => [
  (now.getHours() << 11) | (now.getMinutes() << 5) | (now.getSeconds() >> 1),
  ((now.getFullYear() - 1980) << 9) | ((now.getMonth() + 1) << 5) | now.getDate()
]
