// A program under a pseudo-terminal, of whose input and output nothing is lost.

import { readSync, writeSync } from "node:fs"
import type { Socket } from "node:net"
import { StringDecoder } from "node:string_decoder"
import type { ReadStream } from "node:tty"
import type { spawn as LibrarySpawn } from "@lydell/node-pty"

interface SpawnOptions {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  /** Whole characters only. */
  readonly onData: (text: string) => void
  /** After the last output. A signal counts as shells count it: 128 and its number. */
  readonly onExit: (exitCode: number) => void
}

export interface PtyProcess {
  readonly pid: number
  readonly write: (input: Buffer) => void
  readonly resize: (cols: number, rows: number) => void
  /** While nothing is read, a program that writes has to wait. */
  readonly pause: () => void
  readonly resume: () => void
}

export type Spawn = (file: string, args: readonly string[], options: SpawnOptions) => PtyProcess

export async function loadSpawn(platform = process.platform): Promise<Spawn> {
  const { spawn } = await import("@lydell/node-pty")
  const open: typeof spawn = (file, args, options) =>
    spawn(file, args, { ...options, name: options.env?.["TERM"] ?? "xterm" })
  return platform === "win32" ? throughLibrary(open) : throughDescriptor(open)
}

/**
 * Windows has no descriptor for a terminal, and the library loses nothing there. But it tells of an end a second late, and
 * until then everything that is sent to the program may end the server.
 */
const throughLibrary =
  (open: typeof LibrarySpawn): Spawn =>
  (file, args, { cwd, env, onData, onExit }) => {
    const child = open(file, [...args], { cwd, env })
    const input = (child as unknown as { readonly _agent?: { readonly inSocket: Socket } })._agent?.inSocket
    input?.on("error", () => {})
    let size: readonly [cols: number, rows: number] | undefined
    let isRunning = false
    const fit = () => {
      try {
        if (isRunning && size !== undefined) child.resize(...size)
      } catch {
        isRunning = false
      }
    }
    child.onData((text) => {
      // What is asked of the library before would fail where nobody can catch it.
      if (!isRunning) setImmediate(fit)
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
        fit()
      },
      pause: () => child.pause(),
      resume: () => child.resume()
    }
  }

const throughDescriptor =
  (open: typeof LibrarySpawn): Spawn =>
  (file, args, { cwd, env, onData, onExit }) => {
    const child = open(file, [...args], { cwd, env })
    const master = child as unknown as Master
    readAll(master, onData)
    child.onExit(({ exitCode, signal }) => onExit(signal ? 128 + signal : exitCode))
    return {
      pid: child.pid,
      write: makeWriter(master),
      // The number of a closed descriptor may already mean another file.
      resize: (cols, rows) => master._socket.destroyed || child.resize(cols, rows),
      pause: () => child.pause(),
      resume: () => child.resume()
    }
  }

/** Our end of the pseudo-terminal, as the library holds it. */
interface Master {
  readonly fd: number
  readonly _socket: ReadStream
}

/** More than the system holds for a terminal; a job in the background may write for ever. */
const maxLeftoverBytes = 1024 * 1024

/** The library closes the terminal 200 ms after the program's end, and would drop what a paused reader has left there. */
function readAll({ fd, _socket: socket }: Master, onData: (text: string) => void) {
  const decoder = new StringDecoder("utf8")
  const emit = (text: string) => text !== "" && onData(text)
  // One decoder must see these bytes and the rest that is read at the end. The library has to be told UTF-8 all the same,
  // or backspace erases single bytes.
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

function readSome(fd: number, into: Buffer) {
  try {
    return readSync(fd, into)
  } catch {
    // An empty terminal answers EAGAIN, or EIO once its other end is closed.
    return 0
  }
}

/** The library's own write stops the whole server until the program has read a long paste. */
function makeWriter({ fd, _socket: socket }: Master) {
  const waiting: Buffer[] = []
  const flush = () => {
    try {
      while (waiting[0] !== undefined && !socket.destroyed) {
        waiting[0] = waiting[0].subarray(writeSync(fd, waiting[0]))
        if (waiting[0].length === 0) waiting.shift()
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EAGAIN") return void setTimeout(flush, 5)
    }
    // What is still there has no reader any more.
    waiting.length = 0
  }
  return (input: Buffer) => {
    if (waiting.push(input) === 1) flush()
  }
}
