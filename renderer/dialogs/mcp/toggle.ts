import { createSignal } from "solid-js"
import { useSync } from "#renderer/sync/sync.ts"
import { useRequestFailure } from "../failure.ts"

/** Switches the directory's MCP servers on and off, one at a time: `running` names it. */
export function useMcpToggle() {
  const [sync, report] = [useSync(), useRequestFailure()]
  const [running, setRunning] = createSignal<string>()

  async function toggle(name: string) {
    if (running() !== undefined) return
    setRunning(name)
    await sync().mcp.toggle(name).catch(report)
    setRunning(undefined)
  }

  return { toggle, running }
}
