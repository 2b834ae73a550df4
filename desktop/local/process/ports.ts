import { randomInt } from "node:crypto"
import { once } from "node:events"
import { createServer } from "node:net"
import type { Ports } from "#desktop/local/process/message.ts"

/** Below the ephemeral ports, so the system gives none of these to other programs while the services restart. */
const RANGE = [20_000, 32_766] as const
const ATTEMPTS = 20

export async function choosePorts(): Promise<Ports> {
  for (let attempt = 1; ; attempt++) {
    const http = randomInt(...RANGE)
    try {
      await Promise.all([tryPort(http), tryPort(http + 1)])
      return { http, collaboration: http + 1 }
    } catch (error) {
      if (attempt === ATTEMPTS) throw new Error("No port is free for the local services", { cause: error })
    }
  }
}

async function tryPort(port: number) {
  const server = createServer().listen(port, "127.0.0.1")
  await once(server, "listening")
  await once(server.close(), "close")
}
