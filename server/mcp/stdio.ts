// A local server as a child process that speaks one JSON message a line.
// The library's own transport leaves the server's children running, and ends a server for an answer above 10 MB.

import { once } from "node:events"
import { setTimeout as sleep } from "node:timers/promises"
import { deserializeMessage, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js"
import { lastWords } from "#server/runtime/process/last-words.ts"
import { type Child, Process, type SpawnOptions } from "#server/runtime/process/process.ts"
import { endTree, killAtExit } from "#server/runtime/process/tree.ts"

/** An endless line would fill the memory. */
const maxLineLength = 128 * 1024 * 1024

export class ProcessTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  /** The end of the error output, where a server that can't start says why. */
  lastWords = () => ""

  readonly #command: readonly string[]
  readonly #options: SpawnOptions
  #child: Child | undefined
  #closing: Promise<void> | undefined
  #unfinishedLine = ""
  #spare = () => {}

  constructor(command: readonly string[], options: Pick<SpawnOptions, "cwd" | "env">) {
    this.#command = command
    // In a group of its own, so that its children can be found after it has crashed.
    this.#options = { ...options, stdin: "pipe", stdout: "pipe", stderr: "pipe", detached: true }
  }

  async start() {
    const child = (this.#child = Process.spawn(this.#command, this.#options))
    if (child.pid === undefined) return void (await child.exited)
    this.#spare = killAtExit(-child.pid)

    child.stdout!.setEncoding("utf8").on("data", (text: string) => this.#read(text))
    this.lastWords = lastWords(child.stderr!)
    // Its last output may still be on the way, but a child of its own can hold the pipes open for ever.
    child.once("exit", () => Promise.race([once(child, "close"), sleep(100)]).finally(() => this.close()))
  }

  /** What is written to a server that has died is lost; closing then fails all open requests. */
  async send(message: JSONRPCMessage) {
    this.#child?.stdin?.write(serializeMessage(message))
  }

  /** Returns when the server and all that it has started are gone. */
  close() {
    return (this.#closing ??= this.#end())
  }

  async #end() {
    const child = this.#child
    // Before its input ends: the children of a process that has exited can't be told any more.
    const ended = child?.pid === undefined ? undefined : endTree(child.pid)
    // By now `close` knows of this run, also when the handler calls it again.
    await Promise.resolve()
    this.onclose?.()
    for (const pipe of child?.stdio ?? []) pipe?.destroy()
    await ended
    this.#spare()
  }

  /** Node's readline would also cut at U+2028 and U+2029, which JSON leaves as they are and text from PDFs holds. */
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
      // Many servers print a greeting among their messages.
      this.onerror?.(error as Error)
    }
  }
}
