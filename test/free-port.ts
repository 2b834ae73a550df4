import { once } from "node:events"
import { createServer } from "node:net"

/** Below the range of ephemeral ports, which other tests take at the same time. */
const [first, count] = [20_000, 10_000]

/** Returns a free port, for a program that can't choose one itself. */
export async function freePort(): Promise<number> {
  const port = first + Math.floor(Math.random() * count)
  const probe = createServer().listen(port, "127.0.0.1")
  try {
    await once(probe, "listening")
  } catch {
    return await freePort()
  }
  await once(probe.close(), "close")
  return port
}
