import { once } from "node:events"
import { createServer } from "node:net"

/** Returns a free port of the loopback address. Another program may take it at any time. */
export async function findFreePort(errorMessage = "Failed to get port") {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  await once(server.close(), "close")
  if (address === null || typeof address === "string") throw new Error(errorMessage)
  return address.port
}
