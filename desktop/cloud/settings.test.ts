/*
 * Checks how base addresses are normalized or refused, and how requests to the fixed local name
 * reach a listener on this computer. The last test uses a real server that starts only after the
 * first attempt has failed.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import { text } from "node:stream/consumers"
import { expect, onTestFinished, test } from "vitest"
import { LOCAL_BACKEND } from "#common/product.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { endpoint } from "#desktop/cloud/settings.ts"
import { listenOnLoopback } from "#desktop/local/http/server.ts"

test.for([
  ["https://B.test:443/", "https://b.test"],
  ["https://b.test/api/?", "https://b.test/api"],
  ["http://localhost:81/api", "http://localhost:81/api"],
  ["http://[::1]:81", "http://[::1]:81"]
] as const)("%s is normalized to %s", ([given, base]) => expect(endpoint(given)).toBe(base))

// The second address merely begins with "localhost", which doesn't make it local.
test.for(["http://b.test", "http://localhost.b.test", "https://u@b.test", "https://b.test?q", "https://b.test#f"])(
  "%s is refused as a base address",
  (given) => expect(() => endpoint(given)).toThrow("必须使用 HTTPS")
)

test("only the fixed local name is mapped to the listener, which may still be starting", async () => {
  // Opening and closing a listener yields a port that is free, so the first request finds nobody
  // there.
  const { url, close } = await listenOnLoopback(0, () => {})
  await close()
  const server = createServer(async (request, response) => response.end(`${request.url} ${await text(request)}`))
  onTestFinished(() => void server.close().closeAllConnections())
  // Starts the server after a failure but still rethrows, so success depends on a retry by
  // `withLocalServices`.
  const startLate: typeof fetch = (input, init) =>
    fetch(input, init).catch(async (error: unknown) => {
      await once(server.listen(Number(new URL(url).port), "127.0.0.1"), "listening")
      throw error
    })
  const environment = { QUORVEL_LOCAL_URL: url }
  // The path begins with two slashes and must not be taken for another host.
  const request = new Request(`${LOCAL_BACKEND}//b.test/a?b=1`, { method: "POST", body: "论文" })
  expect(await (await withLocalServices(startLate, environment)(request)).text()).toBe("//b.test/a?b=1 论文")

  const echo = withLocalServices(async (input) => new Response(String(input)), environment)
  expect(await (await echo(`${LOCAL_BACKEND}.b.test/a`)).text()).toBe(`${LOCAL_BACKEND}.b.test/a`)
})
