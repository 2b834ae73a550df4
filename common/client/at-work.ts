import type { KestruneClient } from "#common/client/client.ts"

/** Whether turns or terminals are running in the client's directory. Restarting its instance would end them. */
export async function hasRunningWork(client: KestruneClient) {
  const [{ data: turns }, { data: terminals }] = await Promise.all([client.session.status(), client.pty.list()])
  if (!turns || !terminals) throw new Error("The server did not say what is running")
  const isTerminalRunning = terminals.some(({ status }) => status === "running")
  return isTerminalRunning || Object.values(turns).some(({ type }) => type !== "idle")
}
