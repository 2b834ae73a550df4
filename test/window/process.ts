import { execFileSync, spawn } from "node:child_process"
import { setTimeout as sleep } from "node:timers/promises"
import { killTreeOnWindows } from "#common/node/taskkill.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"

export type Ending = { code: number | null; signal: NodeJS.Signals | null }
export type Launched = ReturnType<typeof control>

/** Runs a command in a process group of its own, so that the whole group can be ended, and nothing else. */
export function launch([program = "", ...args]: string[], options: { cwd: string; env: NodeJS.ProcessEnv }) {
  const child = spawn(program, args, { ...options, detached: true, stdio: ["ignore", "pipe", "pipe"] })
  let output = ""
  let errorOutput = ""
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding("utf8").on("data", (text) => (output += text))
  child.stderr.on("data", (text) => (errorOutput += text))
  child.on("error", (error) => (output += error.message))
  const ended = new Promise<Ending>((resolve) => {
    child.once("exit", (code, signal) => resolve({ code, signal }))
    child.once("error", () => resolve({ code: null, signal: null }))
  })
  return control(child.pid, ended, { output: () => output, errorOutput: () => errorOutput })
}

/** Controls the app after it has relaunched itself. That process isn't a child of this one, and leads its own group. */
export async function controlRelaunched(earlier: Pick<Launched, "ended" | keyof Output>, userData: string) {
  const heard = earlier.output().length
  const heardErrors = earlier.errorOutput().length
  await earlier.ended
  const pid = mainProcess(userData)
  if (!pid) throw new Error(`The app has not relaunched itself. Its last words:\n${earlier.output().slice(-2000)}`)
  return control(pid, exitOf(pid), {
    output: () => earlier.output().slice(heard),
    errorOutput: () => earlier.errorOutput().slice(heardErrors)
  })
}

/** Returns the process id of the app with this user data folder, if it runs on desktop/host. */
export function mainProcess(userData: string) {
  // Without such a locale, question marks would replace the Chinese characters of the folder.
  const env = { ...process.env, LC_ALL: "C.UTF-8" }
  const processes = execFileSync("ps", ["-eww", "-o", "pid=", "-o", "args="], { encoding: "utf8", env }).split("\n")
  const line = processes.find((line) => line.includes("desktop/host/main.mjs") && line.includes(userData))
  return line === undefined ? undefined : Number.parseInt(line, 10)
}

async function exitOf(pid: number): Promise<Ending> {
  while (isRunning(pid)) await sleep(20)
  return { code: null, signal: null }
}

function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

interface Output {
  output: () => string
  /** The part of the output that came through standard error. */
  errorOutput: () => string
}

function control(pid: number | undefined, ended: Promise<Ending>, { output, errorOutput }: Output) {
  let ending: Ending | undefined
  void ended.then((how) => (ending = how))

  function signal(name: NodeJS.Signals) {
    try {
      if (pid) process.kill(-pid, name)
    } catch (error) {
      if (!(error instanceof Error && "code" in error && error.code === "ESRCH")) throw error
    }
  }
  const kill = () => void (hasGroups ? signal("SIGKILL") : pid && killTreeOnWindows(pid))
  process.once("exit", kill)

  return {
    pid,
    ended,
    signal,
    output,
    errorOutput,

    /**
     * Polls until `look` returns a value. Fails with the end of the app's output on a timeout, or if the app has ended.
     */
    async until<Value>(what: string, limitMs: number, look: () => Value | undefined): Promise<Value> {
      for (const limit = Date.now() + limitMs; ; await sleep(10)) {
        const found = look()
        if (found !== undefined) return found
        const why = ending
          ? `the app has ended, ${JSON.stringify(ending)}`
          : Date.now() > limit && `not within ${limitMs} ms`
        if (why) throw new Error(`Waiting for ${what}: ${why}. Its last words:\n${output().slice(-2000)}`)
      }
    },

    async end(graceMs: number): Promise<Ending> {
      const limit = setTimeout(kill, graceMs)
      await ended
      clearTimeout(limit)
      kill()
      process.off("exit", kill)
      return ended
    }
  }
}
