import { assert, it } from "vitest"
import { limitedFetch } from "#server/provider/http.ts"

it("ends a silent answer also where a plugin's fetch takes no notice of the signal", async () => {
  const silent = async () => new Response(new ReadableStream(), { headers: { "content-type": "text/event-stream" } })
  const response = await limitedFetch({ fetch: silent, chunkTimeout: 10 })("http://provider.test")
  assert.strictEqual(await response.text().catch(({ message }) => message), "SSE read timed out")
})

it("repeats a refusal with status 200, but not the key in it", async () => {
  const send = limitedFetch({ fetch: async () => Response.json({ msg: "Who is geheim?" }) })
  const request = { headers: { "x-api-key": "geheim" }, body: '{"stream":true}' }
  const error = await send("http://provider.test", request).catch((error) => error)
  assert.strictEqual(error.responseBody, '{"msg":"Who is ***?"}')
})
