import { existsSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { WebSocket } from "ws"
import { startServer } from "#test/server.ts"

it.live(
  "without a password, a page from another port of this computer can do nothing, and other programs everything",
  () =>
    Effect.gen(function* () {
      const server = yield* startServer({ model: "http://127.0.0.1:9" })
      yield* Effect.promise(async () => {
        const origin = "http://localhost:8000"
        const post = (path: string, body: object, type: string) =>
          fetch(server.address(path), {
            method: "POST",
            headers: { origin, "content-type": type },
            body: JSON.stringify(body)
          })
        const mark = join(server.project, "mark")
        const program = { command: "/bin/sh", args: ["-c", `touch "${mark}"; cat`] }
        // Browsers send texts without asking the server first, and only hide its answer.
        for (const type of ["application/json", "text/plain"]) {
          const { status, headers } = await post("/pty", program, type)
          assert.deepStrictEqual([status, headers.get("access-control-allow-origin")], [403, null])
          assert.strictEqual((await post("/session", {}, type)).status, 403)
        }
        assert.deepStrictEqual([await server.request("GET", "/pty"), await server.request("GET", "/session")], [[], []])
        assert.isFalse(existsSync(mark))

        const { id } = await server.request<{ id: string }>("POST", "/pty", program)
        const connects = (headers: Record<string, string>) =>
          new Promise((resolve) => {
            const socket = new WebSocket(server.address(`/pty/${id}/connect`), { headers })
            socket.once("open", () => resolve(true)).once("error", () => resolve(false))
            socket.once("open", () => socket.close())
          })
        assert.deepStrictEqual([await connects({ origin }), await connects({})], [false, true])
      })
    })
)
