// One terminal: its program, its output, and those who watch it.

import type { Pty } from "#common/pty.ts"
import { Output } from "#server/project/pty/output.ts"
import type { PtyProcess, Spawn } from "#server/project/pty/spawn.ts"
import { descendants, endTree, killAtExit } from "#server/runtime/process/tree.ts"

export interface Subscriber {
  /** The text that follows begins at this position. Also told where old output ends and live output begins. */
  readonly onPosition: (cursor: number) => void
  readonly onOutput: (text: string) => void
  readonly onEnd: () => void
}

interface Start {
  readonly spawn: Spawn
  readonly env: NodeJS.ProcessEnv
  readonly onExit: (exitCode: number) => void
  readonly onSubscriberFailure: (error: unknown) => void
}

/** Time for a shell to save its history. The server itself waits less than two seconds at its end. */
const graceMs = 500

export class Terminal {
  info: Pty
  private readonly process: PtyProcess
  private readonly exited = Promise.withResolvers<void>()
  private readonly output = new Output()
  private readonly subscribers = new Set<Subscriber>()
  /** Those who are behind with their reading. */
  private readonly holders = new Set<Subscriber>()
  /** What still ran in the program's session when it ended. */
  private orphans = Promise.resolve<readonly number[]>([])
  private readonly onSubscriberFailure: Start["onSubscriberFailure"]

  constructor(record: Omit<Pty, "status" | "pid">, { spawn, env, onExit, onSubscriberFailure }: Start) {
    this.onSubscriberFailure = onSubscriberFailure
    this.process = spawn(record.command, record.args, {
      cwd: record.cwd,
      env,
      onData: (text) => {
        this.output.append(text)
        this.notify((subscriber) => subscriber.onOutput(text))
      },
      onExit: (exitCode) => {
        spare()
        this.orphans = descendants(this.process.pid)
        this.info = { ...this.info, status: "exited", exitCode }
        onExit(exitCode)
        this.notifyEnd()
        this.exited.resolve()
      }
    })
    const spare = killAtExit(-this.process.pid)
    this.info = { ...record, status: "running", pid: this.process.pid }
  }

  /** Replays what follows the cursor and goes live, in one step: nothing is lost or doubled in between. */
  attach(subscriber: Subscriber, cursor: number) {
    const { position, chunks } = this.output.after(cursor)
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

  /** Makes the program wait until this subscriber has caught up. */
  hold(subscriber: Subscriber) {
    this.holders.add(subscriber)
    this.process.pause()
  }

  release(subscriber: Subscriber) {
    if (this.holders.delete(subscriber) && this.holders.size === 0) this.process.resume()
  }

  write(input: Buffer) {
    this.process.write(input)
  }

  resize({ cols, rows }: { readonly cols: number; readonly rows: number }) {
    this.process.resize(cols, rows)
  }

  /** Hangs up on the program and all that it has started, and kills what stays. */
  async stop() {
    if (this.info.status === "running" || (await this.hasOrphans())) {
      await endTree(this.info.pid, { signal: "SIGHUP", graceMs })
    }
    await this.exited.promise
  }

  /** The number of a program that has ended may be somebody else's by now, but not while its session lives on. */
  private async hasOrphans() {
    const orphans = await this.orphans
    return orphans.length > 0 && (await descendants(this.info.pid)).some((pid) => orphans.includes(pid))
  }

  private notifyEnd() {
    this.notify((subscriber) => subscriber.onEnd())
    this.subscribers.clear()
  }

  /** One who fails keeps nothing from the others. */
  private notify(tell: (subscriber: Subscriber) => void) {
    for (const subscriber of this.subscribers) {
      try {
        tell(subscriber)
      } catch (error) {
        this.onSubscriberFailure(error)
      }
    }
  }
}
