/*
 * Runs Node child processes behind the interface of Electron's utility processes. Each is forked
 * with parent-port.mjs loaded first, which gives the child its process.parentPort, and messages
 * then travel over the IPC channel. A shared set holds the children that haven't been reported as
 * ended. It decides whether a pid is shown, keeps an end from being reported twice, and lets the
 * host kill what is left when it exits.
 */
import { type ChildProcess, fork, type Serializable } from "node:child_process"
import { EventEmitter } from "node:events"
import { constants } from "node:os"
import { PassThrough } from "node:stream"
import { app } from "#desktop/host/app/app.ts"
import { createEvent, type Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"

export const utilityProcess = {
  fork: (file: string, args: string[] = [], options: Electron.ForkOptions = {}) =>
    new UtilityProcess(file, args, options)
}

const runningProcesses = new Set<ChildProcess>()

// A process that hangs wouldn't notice that its parent has ended.
process.on("exit", () => runningProcesses.forEach((child) => child.kill("SIGKILL")))

class UtilityProcess extends EventEmitter implements Like<Electron.UtilityProcess> {
  readonly #child: ChildProcess
  readonly #serviceName: string
  #stdout: PassThrough | null
  #stderr: PassThrough | null

  constructor(file: string, args: string[], options: Electron.ForkOptions) {
    super()
    if (!app.isReady()) throw new Error("utilityProcess cannot be created before app is ready.")
    const { stdio = "inherit", env = process.env, cwd, execArgv = [], serviceName = "Node Utility Process" } = options
    // A single word applies to both outputs, so "pipe" gives "ignore", "pipe", "pipe". The first
    // entry of a list is skipped, because the child gets no standard input in either case.
    const [, stdout, stderr] = typeof stdio === "string" ? ["ignore" as const, stdio, stdio] : stdio
    const parentPort = new URL("./parent-port.mjs", import.meta.url).href
    this.#serviceName = serviceName
    this.#child = fork(file, args, {
      env: { ...env },
      cwd,
      serialization: "advanced",
      stdio: ["ignore", isMode(stdout) ? stdout : "inherit", isMode(stderr) ? stderr : "inherit", "ipc"],
      execArgv: [...execArgv.flatMap(v8FlagsIn), "--unhandled-rejections=warn", "--import", parentPort]
    })
    this.#stdout = this.#child.stdout?.pipe(new PassThrough()) ?? null
    this.#stderr = this.#child.stderr?.pipe(new PassThrough()) ?? null
    runningProcesses.add(this.#child)
    this.#child.on("spawn", () => this.emit("spawn"))
    this.#child.on("message", (message) => this.emit("message", message))
    this.#child.on("error", (error) => {
      logFailure(`run ${serviceName}`)(error)
      // Node also emits "error" when a signal or a message can't be sent. Only a missing pid means
      // that the process never started, and then no "exit" can be relied on to report the end.
      if (this.#child.pid === undefined) this.#handleEnd(1, "launch-failed")
    })
    this.#child.on("exit", (code, signal) => {
      // A process ended by a signal has no code, so one is derived as shells do: SIGTERM is 15,
      // which gives 128 + 15 = 143.
      const handleEnd = () =>
        this.#handleEnd(code ?? 128 + (signal ? constants.signals[signal] : 0), signal ? "killed" : "abnormal-exit")
      // The last message may still be on its way.
      if (this.#child.connected) this.#child.once("disconnect", () => setImmediate(handleEnd))
      else setImmediate(handleEnd)
    })
  }

  get pid() {
    return runningProcesses.has(this.#child) ? this.#child.pid : undefined
  }

  get stdout() {
    return this.#stdout
  }

  get stderr() {
    return this.#stderr
  }

  postMessage(message: Serializable) {
    // A message to a child whose channel is closed is dropped silently.
    if (this.#child.connected) this.#child.send(message, (error) => error && logFailure("post a message")(error))
  }

  /** Sends SIGTERM, and after two seconds SIGKILL, as Chromium does with its child processes. */
  kill() {
    // The timer is unreferenced, so it doesn't keep the host alive. If the host ends sooner, its
    // exit handler kills the child.
    setTimeout(() => this.#child.kill("SIGKILL"), 2000).unref()
    return this.#child.kill()
  }

  #handleEnd(exitCode: number, reason: Electron.Details["reason"]) {
    // The first report removes the child from the set, so a further one stops here.
    if (!runningProcesses.delete(this.#child)) return
    const details = { type: "Utility", reason, exitCode, serviceName: this.#serviceName, name: this.#serviceName }
    // An exit with code 0 is no failure and reaches only the listeners of this process object. For
    // other codes the app hears of it first.
    if (exitCode !== 0) app.emit("child-process-gone", createEvent(), details)
    this.emit("exit", exitCode)
    // The last output may still be on its way. Electron doesn't wait for it either.
    this.#stdout?.removeAllListeners()
    this.#stderr?.removeAllListeners()
    // Cleared after "exit" has been emitted, so its listeners can still reach the streams.
    this.#stdout = this.#stderr = null
  }
}

/** These are the only options that reach Node or V8 in a utility process of Electron. */
const v8FlagsIn = (argument: string) => /^--js-flags=(.+)/.exec(argument)?.[1]?.split(" ") ?? []

/**
 * Anything else, including a missing entry, falls back to "inherit" in the constructor.
 */
const isMode = (mode: string | undefined) => mode === "pipe" || mode === "ignore"
