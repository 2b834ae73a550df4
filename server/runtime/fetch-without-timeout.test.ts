import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { afterEach, assert, it, onTestFinished, vi } from "vitest"
import { fetchWithoutTimeout, openTransport } from "#server/runtime/fetch-without-timeout.ts"

afterEach(() => vi.unstubAllEnvs())

async function startProxy() {
  const requests: (string | undefined)[] = []
  const server = createServer(({ url }, response) => {
    requests.push(url)
    response.end()
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, "listening")
  return { requests, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

it.each(["http://", ""])("uses the environment's proxy, except for this computer: %j", async (scheme) => {
  const { requests, address } = await startProxy()
  vi.stubEnv("http_proxy", address.replace("http://", scheme))
  vi.stubEnv("no_proxy", "provider.test, 198.51.100.0/24")

  const request = await openTransport()
  for (const url of [`${address}/here`, "http://198.51.101.1/there"]) await (await request(url)).text()
  // Nobody has this address.
  await request("http://198.51.100.1/", { signal: AbortSignal.timeout(50) }).catch(() => undefined)
  assert.deepStrictEqual(requests, ["/here", "http://198.51.101.1/there"])
})

it("uses a proxy that is set after the first request", async () => {
  const { requests, address } = await startProxy()
  await fetchWithoutTimeout(`${address}/here`)
  for (const name of ["http_proxy", "https_proxy"]) vi.stubEnv(name, address)
  vi.stubEnv("no_proxy", "")
  await fetchWithoutTimeout("http://provider.test/there")
  assert.deepStrictEqual(requests, ["/here", "http://provider.test/there"])
})

it.each([
  ["", ""],
  [" through a proxy", "http://127.0.0.1:9"]
])("opens a new connection%s after the computer has slept, because the old one is dead", async (_, proxy) => {
  vi.stubEnv("https_proxy", proxy)
  vi.stubEnv("no_proxy", "")
  const connections = new Set<object>()
  const server = createServer(({ socket }, response) => void response.end(`${connections.add(socket).size}`))
  server.keepAliveTimeout = 300_000
  server.listen(0, "127.0.0.1")
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, "listening")
  const ask = async () => {
    const answer = await fetchWithoutTimeout(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
    const text = await answer.text()
    // The connection can be used again a moment after its answer was read.
    await new Promise((done) => setTimeout(done, 20))
    return text
  }
  await ask()
  const used = await ask()
  const now = Date.now()
  vi.spyOn(Date, "now").mockReturnValue(now + 3_600_000)
  onTestFinished(() => void vi.restoreAllMocks())
  assert.notStrictEqual(await ask(), used)
})
