// The single-instance lock. The first instance listens on a socket, and every later one writes its arguments to it.

import { spawnSync } from "node:child_process"
import { createHash } from "node:crypto"
import { mkdirSync, realpathSync, rmSync } from "node:fs"
import { createServer, type Server } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { lockFile } from "#common/node/lock-file.ts"
import { logFailure } from "#desktop/host/failure.ts"

type Start = { argv: string[]; cwd: string; data: unknown }

/** How long a start waits for others to decide. Each may run a child process, which takes long on a busy machine. */
const decisionLimitMs = 10_000

/**
 * Returns the lock, which is released by `close`. Returns undefined if another process holds the lock; it has then
 * received the arguments of this start.
 */
export function lockInstance(userData: string, start: Start, onStart: (later: Start) => void): Server | undefined {
  mkdirSync(userData, { recursive: true })
  const address = socketAddress(realpathSync(userData))
  // Without it, two starts after a crash would both remove the old socket, and the later one that of the earlier.
  using _ = lockFile(join(userData, "Instance.lock"), decisionLimitMs)
  const lock = listen(address, onStart)
  if (lock || sendStart(address, start)) return lock
  // No process listens on the socket, so it was left behind by a killed one.
  rmSync(address, { force: true })
  const newLock = listen(address, onStart)
  if (newLock) return newLock
  throw new Error(`The instance lock cannot be created at ${address}`)
}

function socketAddress(userData: string): string {
  const name = `quorvel-${createHash("sha256").update(userData).digest("hex").slice(0, 24)}`
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`
  // The path of a socket is limited to about a hundred bytes, which is only 33 Chinese characters.
  const places = [join(userData, "Instance.sock"), join(tmpdir(), name)]
  return places.find((place) => Buffer.byteLength(place) <= 100) ?? join("/tmp", name)
}

function listen(address: string, onStart: (later: Start) => void): Server | undefined {
  const server = createServer((socket) => {
    text(socket)
      .then((json) => onStart(JSON.parse(json)))
      .catch(logFailure("hear a second start"))
  })
  server.on("error", (error: NodeJS.ErrnoException) => {
    if (error.code !== "EADDRINUSE") logFailure("take the instance lock")(error)
  })
  // `listen` binds the socket synchronously. Only the error arrives later.
  return server.listen(address).listening ? server : undefined
}

/** Electron's lock is synchronous, but Node can only connect asynchronously, so a child process does it. */
function sendStart(address: string, start: Start): boolean {
  const script = `process.stdin.pipe(require("node:net").connect(process.argv[1]).on("finish", process.exit))`
  return spawnSync(process.execPath, ["-e", script, address], { input: JSON.stringify(start) }).status === 0
}
