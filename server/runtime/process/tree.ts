// Ends programs together with the processes that they have started.

import { type ChildProcess, execFile, spawnSync } from "node:child_process"
import { readdirSync, readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"
import { killTreeOnWindows, taskkillArguments } from "#common/node/taskkill.ts"

/** Windows has neither groups nor signals. */
export const hasGroups = process.platform !== "win32"

/**
 * Returns the children of a process, their children, and so on. Call it before the process ends, because orphans lose
 * their parent. Returns none on Windows, where the list takes a second and `taskkill` ends the whole tree anyway.
 */
export async function descendants(pid: number): Promise<readonly number[]> {
  if (!hasGroups) return []
  const all = (await processes()).filter(({ pid }) => !keptRunningPids.has(pid))
  const children = Map.groupBy(all, ({ parent }) => parent)
  // Includes orphans of a terminal's shell, which are still in its session.
  const found = new Set([pid, ...all.filter(({ session }) => session === pid).map(({ pid }) => pid)])
  for (const parent of found) for (const child of children.get(parent) ?? []) found.add(child.pid)
  return [...found].slice(1)
}

const keptRunningPids = new Set<number>()

/** Lets a child, such as the user's browser, and the processes that it starts outlive the server. */
export function keepRunningAtExit(child: ChildProcess) {
  const { pid } = child
  child.unref()
  if (pid === undefined) return
  keptRunningPids.add(pid)
  child.once("exit", () => keptRunningPids.delete(pid))
}

/** Ends a process, its process group and its descendants. */
export async function endTree(pid: number, options: EndOptions = {}) {
  if (!hasGroups) return void ((await killTreeOnWindows(pid)) || sendSignal(pid, options.signal ?? "SIGTERM"))
  await endAll([-pid, pid, ...(await descendants(pid))], options)
}

/**
 * Ends processes, and groups by their negative ids. Kills them after `graceMs`, or when the server ends. Returns when all
 * have ended or been killed.
 */
export async function endAll(targets: readonly number[], { signal = "SIGTERM", graceMs = 1000 }: EndOptions = {}) {
  const release = killAtExit(...targets)
  for (const target of targets) sendSignal(target, signal)
  for (let waited = 0; waited < graceMs && targets.some((target) => sendSignal(target, 0)); waited += 20)
    await sleep(20)
  for (const target of targets) sendSignal(target, "SIGKILL")
  release()
}

interface EndOptions {
  readonly signal?: NodeJS.Signals
  readonly graceMs?: number
}

const killedAtExit = new Set<readonly number[]>()
process.once("exit", () => {
  const targets = [...killedAtExit].flat()
  if (hasGroups) for (const target of targets) sendSignal(target, "SIGKILL")
  else if (targets.length > 0) spawnSync("taskkill", taskkillArguments(targets.map(Math.abs)), { windowsHide: true })
})

/** Kills these processes when the server exits, unless the returned function was called. Negative ids are groups. */
export function killAtExit(...targets: readonly number[]) {
  killedAtExit.add(targets)
  return () => void killedAtExit.delete(targets)
}

/** Whether a process with this id exists, even one of another user. */
export function isAlive(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM"
  }
}

/** Signals the process group of a program. On Windows, kills the process tree. */
export function signalGroup(pid: number, signal: NodeJS.Signals) {
  if (!hasGroups) void killTreeOnWindows(pid)
  else if (!sendSignal(-pid, signal)) sendSignal(pid, signal)
}

/** Signals a process, or a group by its negative id. Returns false if it has ended. */
export function sendSignal(target: number, signal: NodeJS.Signals | 0) {
  try {
    return process.kill(target, signal)
  } catch {
    return false
  }
}

async function processes(): Promise<readonly { pid: number; parent: number; session: number | undefined }[]> {
  if (process.platform === "linux") return readdirSync("/proc").flatMap(fromProc)
  // macOS doesn't tell the session, only the process group. That of the server isn't its own in `serve | tee log`. The
  // search path may lack the folder of `ps`.
  const columns = ["pid=", "ppid=", "pgid="].flatMap((name) => ["-o", name])
  const { stdout } = await promisify(execFile)("/bin/ps", ["-A", ...columns]).catch(() => ({ stdout: "" }))
  return Array.from(stdout.matchAll(/(\d+)\s+(\d+)\s+(\d+)/g), ([, pid, parent, group]) => ({
    pid: Number(pid),
    parent: Number(parent),
    session: Number(group) === process.pid ? undefined : Number(group)
  }))
}

function fromProc(name: string) {
  if (!/^\d+$/.test(name)) return []
  try {
    // The name is in parentheses and may contain any character. State, parent, group and session follow.
    const line = readFileSync(`/proc/${name}/stat`, "latin1")
    const [, , parent, , session] = line.slice(line.lastIndexOf(")")).split(" ")
    return [{ pid: Number(name), parent: Number(parent), session: Number(session) }]
  } catch {
    // The process has just ended.
    return []
  }
}
