// Runs a local server as a child process, with one JSON message per line. The library's own transport leaves the
// server's child processes running, and ends the server if a message exceeds 10 MB.

import { once } from "node:events"
import { setTimeout as sleep } from "node:timers/promises"
import { deserializeMessage, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js"
import { type Child, Process, type SpawnOptions } from "#server/runtime/process/process.ts"
import { captureStderrTail } from "#server/runtime/process/stderr-tail.ts"
import { endTree, killAtExit } from "#server/runtime/process/tree.ts"

/** Protects the memory from an endless line. */
const maxLineLength = 128 * 1024 * 1024

export class ProcessTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  /** Returns the end of the error output, where a server explains why it can't start. */
  stderrTail = () => ""

  readonly #command: readonly string[]
  readonly #options: SpawnOptions
  #child: Child | undefined
  #closing: Promise<void> | undefined
  #unfinishedLine = ""
  #release = () => {}

  constructor(command: readonly string[], options: Pick<SpawnOptions, "cwd" | "env">) {
    this.#command = command
    // In a process group of its own, so that its child processes can be found after a crash.
    this.#options = { ...options, stdin: "pipe", stdout: "pipe", stderr: "pipe", detached: true }
  }

  async start() {
    const child = (this.#child = Process.spawn(this.#command, this.#options))
    if (child.pid === undefined) return void (await child.exited)
    this.#release = killAtExit(-child.pid)

    child.stdout!.setEncoding("utf8").on("data", (text: string) => this.#read(text))
    this.stderrTail = captureStderrTail(child.stderr!)
    // Waits for remaining output, but not for long: a child process can keep the pipes open forever.
    child.once("exit", () => Promise.race([once(child, "close"), sleep(100)]).finally(() => this.close()))
  }

  /** Messages to a server that has exited are lost. Closing then fails all open requests. */
  async send(message: JSONRPCMessage) {
    this.#child?.stdin?.write(serializeMessage(message))
  }

  /** Returns when the server and all its child processes have ended. */
  close() {
    return (this.#closing ??= this.#end())
  }

  async #end() {
    const child = this.#child
    // Called before closing the input: once the server has exited, its child processes can't be found.
    const ended = child?.pid === undefined ? undefined : endTree(child.pid)
    // Lets `close` store this promise first, because the handler may call it again.
    await Promise.resolve()
    this.onclose?.()
    for (const pipe of child?.stdio ?? []) pipe?.destroy()
    await ended
    this.#release()
  }

  /** Node's readline would also split at U+2028 and U+2029, which JSON doesn't escape and texts from PDFs contain. */
  #read(text: string) {
    const lines = text.split("\n")
    lines[0] = this.#unfinishedLine + lines[0]
    this.#unfinishedLine = lines.pop()!
    for (const line of lines) this.#receive(line)
    if (this.#unfinishedLine.length > maxLineLength) void this.close()
  }

  #receive(line: string) {
    try {
      this.onmessage?.(deserializeMessage(line))
    } catch (error) {
      // Many servers also print plain text, such as a greeting.
      this.onerror?.(error as Error)
    }
  }
}
