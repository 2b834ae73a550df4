import { spawn } from "node:child_process"
import { once } from "node:events"
import { type Program, start, type Started } from "#server/runtime/process/starter.ts"
import { hasGroups } from "#server/runtime/process/tree.ts"

/** Starts a program in a process group of its own and without a terminal, where nothing can ask for a password. */
export const startGroup = async (program: Program): Promise<Started> => (await start(program)) ?? directly(program)

async function directly({ command, args, cwd, env, input }: Program): Promise<Started> {
  const child = spawn(command, args, { cwd, env, detached: hasGroups, windowsHide: true })
  await once(child, "spawn")
  // A program that ends before it has read all says why in its exit code.
  child.stdin.on("error", () => {}).end(input)
  const exited = once(child, "exit").then(([code]): number => code ?? 128)
  return { pid: child.pid!, stdout: child.stdout, stderr: child.stderr, exited }
}
