// A program together with all that it has started.

import { type ChildProcess, execFile, spawnSync } from "node:child_process"
import { readdirSync, readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"
import { killTreeOnWindows, taskkill } from "#common/taskkill.ts"

/** Windows has neither groups nor signals. */
export const hasGroups = process.platform !== "win32"

/**
 * The children of a process, their children, and so on. Ask before it ends: orphans belong to nobody. On Windows none are
 * told, as their list would take a second; whoever ends the process there ends them too.
 */
export async function descendants(pid: number): Promise<readonly number[]> {
  if (!hasGroups) return []
  const all = (await processes()).filter(({ pid }) => !disowned.has(pid))
  const children = Map.groupBy(all, ({ parent }) => parent)
  // What a terminal's shell has left to itself is still in its session.
  const found = new Set([pid, ...all.filter(({ session }) => session === pid).map(({ pid }) => pid)])
  for (const parent of found) for (const child of children.get(parent) ?? []) found.add(child.pid)
  return [...found].slice(1)
}

const disowned = new Set<number>()

/** The child is the user's from now on, as her browser is: it and what it starts outlive the server. */
export function disown(child: ChildProcess) {
  const { pid } = child
  child.unref()
  if (pid === undefined) return
  disowned.add(pid)
  child.once("exit", () => disowned.delete(pid))
}

/**
 * Ends a process, its group if it leads one, and its descendants: after the grace time by force, and at the latest when
 * the server ends. Returns when they are gone or have been killed.
 */
export async function endTree(pid: number, { signal = "SIGTERM", graceMs = 1000 }: EndOptions = {}) {
  if (!hasGroups) return void ((await killTreeOnWindows(pid)) || send(pid, signal))
  const targets = [-pid, pid, ...(await descendants(pid))]
  const release = killAtExit(...targets)
  for (const target of targets) send(target, signal)
  for (let waited = 0; waited < graceMs && targets.some((target) => send(target, 0)); waited += 20) await sleep(20)
  for (const target of targets) send(target, "SIGKILL")
  release()
}

interface EndOptions {
  readonly signal?: NodeJS.Signals
  readonly graceMs?: number
}

const doomed = new Set<readonly number[]>()
process.once("exit", () => {
  const targets = [...doomed].flat()
  if (hasGroups) for (const target of targets) send(target, "SIGKILL")
  else if (targets.length > 0) spawnSync("taskkill", taskkill(targets.map(Math.abs)), { windowsHide: true })
})

/** These don't outlive the server, unless the returned function is called first. A negative number is a group. */
export function killAtExit(...targets: readonly number[]) {
  doomed.add(targets)
  return () => void doomed.delete(targets)
}

/** Whether a process of that number exists, whoever owns it. */
export function isAlive(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM"
  }
}

/** Signals a program that leads a group, with all that is in it. */
export function signalGroup(pid: number, signal: NodeJS.Signals) {
  if (!hasGroups) void killTreeOnWindows(pid)
  else if (!send(-pid, signal)) send(pid, signal)
}

/** Signals a process or, by its negative number, a group. False when that has ended. */
export function send(target: number, signal: NodeJS.Signals | 0) {
  try {
    return process.kill(target, signal)
  } catch {
    return false
  }
}

async function processes(): Promise<readonly { pid: number; parent: number; session?: number }[]> {
  if (process.platform === "linux") return readdirSync("/proc").flatMap(fromProc)
  const { stdout } = await promisify(execFile)("ps", ["-A", "-o", "pid=,ppid="]).catch(() => ({ stdout: "" }))
  return [...stdout.matchAll(/(\d+)\s+(\d+)/g)].map(([, pid, parent]) => ({ pid: Number(pid), parent: Number(parent) }))
}

function fromProc(name: string) {
  if (!/^\d+$/.test(name)) return []
  try {
    // The program's name, in brackets, may hold anything; state, parent, group and session follow it.
    const line = readFileSync(`/proc/${name}/stat`, "latin1")
    const [, , parent, , session] = line.slice(line.lastIndexOf(")")).split(" ")
    return [{ pid: Number(name), parent: Number(parent), session: Number(session) }]
  } catch {
    // It has just ended.
    return []
  }
}
