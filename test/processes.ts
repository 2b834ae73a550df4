// Lists the processes of one start of the app, from /proc. Linux only.

import { readdirSync, readFileSync } from "node:fs"

/**
 * Returns all processes of those process groups that have this home folder in a command line: the app, its browser, its
 * servers and their helpers.
 */
export function processesIn(home: string) {
  const processes = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .map((pid) => ({
      pid,
      command: read(`/proc/${pid}/cmdline`),
      /** The fields of `/proc/PID/stat`, from the state on. */
      fields: read(`/proc/${pid}/stat`)
        .replace(/^.*\) /s, "")
        .split(" ")
    }))
  const groups = new Set(processes.filter(({ command }) => command.includes(home)).map(({ fields }) => fields[2]))
  return processes.filter(({ fields }) => groups.has(fields[2]))
}

/** Returns the memory of these processes in MiB. Memory that several of them share counts once. */
export function memoryIn(home: string) {
  const kibibytes = ({ pid }: { pid: string }) =>
    Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0)
  return processesIn(home).reduce((sum, each) => sum + kibibytes(each), 0) / 1024
}

function read(file: string) {
  try {
    return readFileSync(file, "utf8")
  } catch {
    // The process has ended in the meantime.
    return ""
  }
}
