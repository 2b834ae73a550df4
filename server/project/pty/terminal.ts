// A terminal: its program, its output, and its subscribers.

import type { Pty } from "#common/records/pty.ts"
import { Output } from "#server/project/pty/output.ts"
import type { PtyProcess, Spawn } from "#server/project/pty/spawn.ts"
import { descendants, endTree, killAtExit } from "#server/runtime/process/tree.ts"

export interface Subscriber {
  /** Called with the position of the next output, and when the replay of old output ends. */
  readonly onPosition: (cursor: number) => void
  readonly onOutput: (text: string) => void
  readonly onEnd: () => void
}

interface TerminalOptions {
  readonly spawn: Spawn
  readonly env: NodeJS.ProcessEnv
  readonly onExit: (exitCode: number) => void
  readonly onSubscriberFailure: (error: unknown) => void
}

/** Time for a shell to save its history. The whole server has less than two seconds to shut down. */
const graceMs = 500

export class Terminal {
  info: Pty
  private readonly process: PtyProcess
  private readonly exited = Promise.withResolvers<void>()
  private readonly output = new Output()
  private readonly subscribers = new Set<Subscriber>()
  /** Subscribers that are behind. While there are any, the program is paused. */
  private readonly slowSubscribers = new Set<Subscriber>()
  /** Processes of the program's session that were still running when it exited. */
  private orphans = Promise.resolve<readonly number[]>([])
  private readonly onSubscriberFailure: TerminalOptions["onSubscriberFailure"]

  constructor(record: Omit<Pty, "status" | "pid">, { spawn, env, onExit, onSubscriberFailure }: TerminalOptions) {
    this.onSubscriberFailure = onSubscriberFailure
    this.process = spawn(record.command, record.args, {
      cwd: record.cwd,
      env,
      onData: (text) => {
        this.output.append(text)
        this.notify((subscriber) => subscriber.onOutput(text))
      },
      onExit: (exitCode) => {
        release()
        this.orphans = descendants(this.process.pid)
        this.info = { ...this.info, status: "exited", exitCode }
        onExit(exitCode)
        this.notifyEnd()
        this.exited.resolve()
      }
    })
    const release = killAtExit(-this.process.pid)
    this.info = { ...record, status: "running", pid: this.process.pid }
  }

  /**
   * Replays the output after the cursor and subscribes synchronously, so that nothing is lost or repeated in between.
   */
  attach(subscriber: Subscriber, cursor: number) {
    const { position, chunks } = this.output.readAfter(cursor)
    if (position !== cursor) subscriber.onPosition(position)
    for (const chunk of chunks) subscriber.onOutput(chunk)
    subscriber.onPosition(this.output.end)
    if (this.info.status === "exited") subscriber.onEnd()
    else this.subscribers.add(subscriber)
  }

  detach(subscriber: Subscriber) {
    this.subscribers.delete(subscriber)
    this.release(subscriber)
  }

  /** Pauses the program until this subscriber has caught up. */
  hold(subscriber: Subscriber) {
    this.slowSubscribers.add(subscriber)
    this.process.pause()
  }

  release(subscriber: Subscriber) {
    if (this.slowSubscribers.delete(subscriber) && this.slowSubscribers.size === 0) this.process.resume()
  }

  write(input: Buffer) {
    this.process.write(input)
  }

  resize({ cols, rows }: { readonly cols: number; readonly rows: number }) {
    this.process.resize(cols, rows)
  }

  /** Sends SIGHUP to the program and its children, and kills those that don't exit. */
  async stop() {
    if (this.info.status === "running" || (await this.hasOrphans())) {
      await endTree(this.info.pid, { signal: "SIGHUP", graceMs })
    }
    await this.exited.promise
    this.process.close()
  }

  /** The process id of an exited program may have been reused, but not while its session has other processes. */
  private async hasOrphans() {
    const orphans = await this.orphans
    return orphans.length > 0 && (await descendants(this.info.pid)).some((pid) => orphans.includes(pid))
  }

  private notifyEnd() {
    this.notify((subscriber) => subscriber.onEnd())
    this.subscribers.clear()
  }

  /** If a subscriber throws, the others are still notified. */
  private notify(callback: (subscriber: Subscriber) => void) {
    for (const subscriber of this.subscribers) {
      try {
        callback(subscriber)
      } catch (error) {
        this.onSubscriberFailure(error)
      }
    }
  }
}
