import { execFile } from "node:child_process"
import { once } from "node:events"
import { createServer } from "node:http"
import { type AddressInfo, connect, createServer as createSocketServer, type Server } from "node:net"
import { promisify } from "node:util"
import { expect, onTestFinished, test, vi } from "vitest"
import { followSystemProxy, parseRoute, relaySystemProxy } from "#desktop/shell/environment/system-proxy.ts"

const addressOf = (server: Server) => `127.0.0.1:${(server.address() as AddressInfo).port}`

async function listen(server: Server) {
  onTestFinished(() => void server.close())
  await once(server.listen(0, "127.0.0.1"), "listening")
  return addressOf(server)
}

/** Starts our own relay as the user's proxy. `seen` records what passes through it. */
async function startProxy(seen: string[]) {
  const relay = await relaySystemProxy(async (url) => {
    seen.push(url)
    return url === "https://example.com/" ? "PROXY 127.0.0.1:1" : "DIRECT"
  }, {})
  onTestFinished(() => void relay!.close())
  seen.length = 0
  return addressOf(relay!)
}

/** Starts a SOCKS 5 proxy that resolves other names to this computer. */
const startSocks = () =>
  listen(
    createSocketServer((client) => {
      client.once("data", () => {
        client.write(Buffer.from([5, 0]))
        client.once("data", (asked) => {
          const server = connect(asked.readUInt16BE(asked.length - 2), "127.0.0.1", () => {
            client.write(Buffer.from([5, 0, 0, 1, 127, 0, 0, 1, 0, 0]))
            server.pipe(client).pipe(server)
          })
          client.on("error", () => server.destroy())
          server.on("error", () => client.destroy())
        })
      })
    })
  )

test("programs that only read variables use the system's proxy, even after it changes", async () => {
  const seen: string[] = []
  const proxy = await startProxy(seen)
  const socks = await startSocks()
  const site = await listen(
    createServer((request, response) => request.pipe(response.setHeader("x-path", request.url!)))
  )
  let route = `PROXY ${proxy}`
  const environment: NodeJS.ProcessEnv = {}
  const relay = await relaySystemProxy(async () => route, environment)
  onTestFinished(() => void relay!.close())

  const curl = async (...options: string[]) => {
    const env = { PATH: process.env["PATH"], ...environment }
    const args = ["-sS", "-i", "--noproxy", "", "-d", "论文", ...options]
    return (await promisify(execFile)("curl", args, { env })).stdout
  }
  const expected = /x-path: \/a\?b[^]*论文$/
  expect(await curl(`http://${site}/a?b`)).toMatch(expected)
  expect(await curl("--proxytunnel", `http://${site}/a?b`)).toMatch(expected)
  expect(seen).toEqual([`http://${site}/a?b`, `https://${site}/`])

  route = `SOCKS5 ${socks}`
  const named = `http://paper.invalid:${site.split(":")[1]}/a?b`
  expect(await curl(named)).toMatch(expected)
  expect(await curl("--proxytunnel", named)).toMatch(expected)

  // Switched off first without and then with a notice from the system.
  route = "PROXY 127.0.0.1:1; DIRECT"
  expect(await curl(`http://${site}/a?b`)).toMatch(expected)
  route = "PROXY 127.0.0.1:1"
  expect(await curl(`http://${site}/a?b`)).toMatch(/^HTTP\/1.1 502/)
  expect(seen).toHaveLength(2)
})

test("programs learn that the system's proxy wants a password", async () => {
  const proxy = createServer().on("connect", (_, client) => client.end("HTTP/1.1 407 Authentication\r\n\r\n"))
  const route = `PROXY ${await listen(proxy)}`
  const relay = await relaySystemProxy(async () => route, {})
  onTestFinished(() => void relay!.close())
  const { port } = relay!.address() as AddressInfo
  const client = connect(port, "127.0.0.1").setEncoding("utf8")
  client.write("CONNECT model.test:443 HTTP/1.1\r\nhost: model.test:443\r\n\r\n")
  expect(await once(client, "data")).toEqual([expect.stringMatching(/^HTTP\/1\.1 407 /)])
})

test("a download that breaks off on one side of the relay ends on the other too", async () => {
  const givenUp = Promise.withResolvers<void>()
  const site = createServer(({ url }, response) => {
    if (url === "/late") return response.on("close", givenUp.resolve)
    response.writeHead(200, { "content-length": 100 }).write("论文")
    setTimeout(() => response.destroy(), 50)
  })
  const address = `http://${await listen(site)}`
  const relay = await relaySystemProxy(async (url) => (url.startsWith(address) ? "DIRECT" : "PROXY 127.0.0.1:1"), {})
  onTestFinished(() => void relay!.close())
  const options = ["-s", "--max-time", "5", "--noproxy", "", "-x", `http://${addressOf(relay!)}`]
  // curl's code for a partial file.
  await expect(promisify(execFile)("curl", [...options, `${address}/`])).rejects.toMatchObject({ code: 18 })
  execFile("curl", [...options, "--max-time", "0.5", `${address}/late`])
  await givenUp.promise
})

test("programs learn that the system's proxy doesn't answer, and the app runs on", async () => {
  const { timeout } = AbortSignal
  vi.spyOn(AbortSignal, "timeout").mockImplementation(() => timeout(50))
  const route = `PROXY ${await listen(createSocketServer())}`
  const relay = await relaySystemProxy(async () => route, {})
  onTestFinished(() => void relay!.close())
  const { port } = relay!.address() as AddressInfo
  const client = connect(port, "127.0.0.1").setEncoding("utf8")
  client.write("CONNECT model.test:443 HTTP/1.1\r\nhost: model.test:443\r\n\r\n")
  expect(await once(client, "data")).toEqual([expect.stringMatching(/^HTTP\/1\.1 502 /)])
})

test("a proxy in the user's variables is kept, and a system proxy that is switched on later is used from then on", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] })
  onTestFinished(() => void vi.useRealTimers())
  let route = "PROXY 127.0.0.1:1"
  const named = { https_proxy: "http://h:1" }
  const environment = {} as NodeJS.ProcessEnv
  const later = vi.fn()
  await followSystemProxy(async () => route, later, named)
  route = "DIRECT"
  await followSystemProxy(async () => route, later, environment)
  vi.advanceTimersByTime(10_000)
  expect([named, environment, vi.getTimerCount()]).toEqual([{ https_proxy: "http://h:1" }, {}, 1])

  route = "PROXY 127.0.0.1:1"
  vi.advanceTimersByTime(10_000)
  await expect.poll(() => later.mock.calls).toEqual([[expect.stringMatching(/^http:\/\/127/)]])
  expect([environment["HTTPS_PROXY"], vi.getTimerCount()]).toEqual([later.mock.calls[0]![0], 0])
})

test.each([
  ["PROXY [::1]:7890; DIRECT", [{ type: "PROXY", hostname: "::1", port: 7890 }, { type: "DIRECT" }]],
  ["SOCKS5 h:1080;SOCKS h:1081", [1080, 1081].map((port) => ({ type: "SOCKS", hostname: "h", port }))],
  ["QUIC h:1", [{ type: "DIRECT" }]],
  ["", [{ type: "DIRECT" }]]
])("Chromium's proxy list %j is parsed", (text, hops) => expect(parseRoute(text)).toEqual(hops))
