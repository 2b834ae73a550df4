// Runs a program in a pseudo-terminal without losing any of its input and output.

import { readSync, writeSync } from "node:fs"
import type { Socket } from "node:net"
import { StringDecoder } from "node:string_decoder"
import type { ReadStream } from "node:tty"
import type { spawn as LibrarySpawn } from "@lydell/node-pty"

interface SpawnOptions {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  /** Called with complete characters. */
  readonly onData: (text: string) => void
  /** Called after the last output. For a signal, the exit code is 128 plus its number, as in shells. */
  readonly onExit: (exitCode: number) => void
}

export interface PtyProcess {
  readonly pid: number
  readonly write: (input: Buffer) => void
  readonly resize: (cols: number, rows: number) => void
  /** Stops reading. The program blocks when it writes more. */
  readonly pause: () => void
  readonly resume: () => void
  /** Releases what is left of the terminal after the program's exit. */
  readonly close: () => void
}

export type Spawn = (file: string, args: readonly string[], options: SpawnOptions) => PtyProcess

export async function loadSpawn(platform = process.platform): Promise<Spawn> {
  const { spawn } = await import("@lydell/node-pty")
  const open: typeof spawn = (file, args, options) =>
    spawn(file, args, { ...options, name: options.env?.["TERM"] ?? "xterm" })
  return platform === "win32" ? spawnThroughLibrary(open) : spawnThroughDescriptor(open)
}

/** The parts of the library's terminal object that are used here. Only Windows has them. */
interface WindowsTerminal {
  readonly _agent?: {
    readonly inSocket: Socket
    readonly _pty: number
    readonly _ptyNative: { readonly kill: (pty: number) => void }
    readonly _conoutSocketWorker: { readonly dispose: () => void }
  }
}

/**
 * Windows has no file descriptor for a terminal, and the library loses nothing there. But it reports the exit a second
 * late, and until then, everything sent to the program may crash the server.
 */
const spawnThroughLibrary =
  (open: typeof LibrarySpawn): Spawn =>
  (file, args, { cwd, env, onData, onExit }) => {
    const child = open(file, [...args], { cwd, env })
    const { _agent: agent } = child as unknown as WindowsTerminal
    agent?.inSocket.on("error", () => {})
    let size: readonly [cols: number, rows: number] | undefined
    let isRunning = false
    const applySize = () => {
      try {
        if (isRunning && size !== undefined) child.resize(...size)
      } catch {
        isRunning = false
      }
    }
    child.onData((text) => {
      // If the library is called before the first output, it throws where the error can't be caught.
      if (!isRunning) setImmediate(applySize)
      isRunning = true
      onData(text)
    })
    child.onExit(({ exitCode }) => {
      isRunning = false
      onExit(exitCode)
    })
    return {
      pid: child.pid,
      write: (text) => child.write(text.toString()),
      resize: (cols, rows) => {
        size = [cols, rows]
        applySize()
      },
      pause: () => child.pause(),
      resume: () => child.resume(),
      // Otherwise, a "conhost.exe" and a thread stay. The library's own `kill` also ends processes by their ids, which may
      // belong to other programs by now.
      close: () => {
        agent?._ptyNative.kill(agent._pty)
        agent?._conoutSocketWorker.dispose()
      }
    }
  }

const spawnThroughDescriptor =
  (open: typeof LibrarySpawn): Spawn =>
  (file, args, { cwd, env, onData, onExit }) => {
    const child = open(file, [...args], { cwd, env })
    const master = child as unknown as Master
    readAll(master, onData)
    child.onExit(({ exitCode, signal }) => onExit(signal ? 128 + signal : exitCode))
    return {
      pid: child.pid,
      write: makeWriter(master),
      // The number of a closed file descriptor may have been reused for another file.
      resize: (cols, rows) => master._socket.destroyed || child.resize(cols, rows),
      pause: () => child.pause(),
      resume: () => child.resume(),
      close: () => {}
    }
  }

/** The parts of the library's terminal object that are used here. */
interface Master {
  readonly fd: number
  readonly _socket: ReadStream
}

/**
 * The system buffers less than this for a terminal. The limit is needed because a background job may write for ever.
 */
const maxLeftoverBytes = 1024 * 1024

/**
 * Reads all output. The library closes the terminal 200 ms after the program's exit, and would discard output that a
 * paused reader has not read.
 */
function readAll({ fd, _socket: socket }: Master, onData: (text: string) => void) {
  const decoder = new StringDecoder("utf8")
  const emit = (text: string) => text !== "" && onData(text)
  // One decoder has to process these bytes and those that are read at the end. The library still needs the setting
  // UTF-8, or backspace would erase single bytes.
  socket.setEncoding("latin1").on("data", (bytes: string) => emit(decoder.write(Buffer.from(bytes, "latin1"))))

  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    if (socket.destroyed) return socket
    while (socket.read() !== null);
    const rest = Buffer.allocUnsafe(maxLeftoverBytes)
    let length = 0
    for (let read = 1; read > 0 && length < rest.length; length += read) read = readSome(fd, rest.subarray(length))
    emit(decoder.end(rest.subarray(0, length)))
    return destroy(error)
  }
}

function readSome(fd: number, buffer: Buffer) {
  try {
    return readSync(fd, buffer)
  } catch {
    // Reading an empty terminal fails with EAGAIN, or with EIO if its other end is closed.
    return 0
  }
}

/** Writes without blocking. The library's own write blocks the server until the program has read a long paste. */
function makeWriter({ fd, _socket: socket }: Master) {
  const queue: Buffer[] = []
  const flush = () => {
    try {
      while (queue[0] !== undefined && !socket.destroyed) {
        queue[0] = queue[0].subarray(writeSync(fd, queue[0]))
        if (queue[0].length === 0) queue.shift()
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EAGAIN") return void setTimeout(flush, 5)
    }
    // The terminal is closed, so the rest has no reader.
    queue.length = 0
  }
  return (input: Buffer) => {
    if (queue.push(input) === 1) flush()
  }
}
