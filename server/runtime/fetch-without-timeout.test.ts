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
  vi.stubEnv("no_proxy", "")

  const request = await openTransport()
  for (const url of [`${address}/here`, "http://provider.test/there"]) await (await request(url)).text()
  assert.deepStrictEqual(requests, ["/here", "http://provider.test/there"])
})

it("uses a proxy that is set after the first request", async () => {
  const { requests, address } = await startProxy()
  await fetchWithoutTimeout(`${address}/here`)
  for (const name of ["http_proxy", "https_proxy"]) vi.stubEnv(name, address)
  vi.stubEnv("no_proxy", "")
  await fetchWithoutTimeout("http://provider.test/there")
  assert.deepStrictEqual(requests, ["/here", "http://provider.test/there"])
})
