import { assert, it } from "vitest"
import type { GlobalEvent } from "#common/records/event.ts"
import { listen } from "#server/listen.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { folderWith } from "#test/tool.ts"

it("closes the open folders when it stops, and can listen again", async () => {
  const directory = folderWith()
  const heard: string[] = []
  const hear = ({ payload }: GlobalEvent) => void heard.push(payload.type)
  GlobalBus.on(hear)
  const options = { hostname: "127.0.0.1", port: 0, password: "密码" }
  // The second server has the same port. A request to it must not use a connection to the first one.
  const headers = { authorization: `Basic ${Buffer.from("kestrune:密码").toString("base64")}`, connection: "close" }

  const first = await listen(options)
  const made = await fetch(`${first.url}/session?directory=${directory}`, { method: "POST", headers })
  const session = await made.json()
  await first.stop()
  GlobalBus.off(hear)
  assert.include(heard, "server.instance.disposed")

  const second = await listen({ ...options, port: first.port })
  const listed = await fetch(`${second.url}/session?directory=${directory}`, { headers })
  assert.deepStrictEqual(await listed.json(), [session])
  await second.stop()
})
