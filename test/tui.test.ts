/*
 * Posts to the server's terminal interface routes and checks both directions. A request must come
 * out as an event on the stream, and a question must reach whoever fetches it and bring back the
 * posted response. One event subscription serves all rows of the table, so each read has to follow
 * its own request.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live("requests to control a terminal interface become events, and its answers are returned", () =>
  Effect.gen(function* () {
    const server = yield* startServer({ model: (yield* startModel).url })
    yield* Effect.promise(async () => {
      const { id: sessionID } = await server.session()
      const statusOf = async (path: string, body: unknown) => {
        const headers = { "content-type": "application/json" }
        const answer = await fetch(server.address(path), { method: "POST", headers, body: JSON.stringify(body) })
        return [answer.status, await answer.text()]
      }
      const events = server.events()
      // Takes the first event off the stream, or the first row would be compared with it.
      await events.next()

      const toast = { message: "好了", variant: "success" }
      // The toast is sent without a duration, so the 5000 must come from the server.
      const told = { ...toast, duration: 5000 }
      // A string in the last column is short for an object with that command. "constructor", a
      // name that plain objects inherit, must pass through unchanged instead of matching in a
      // lookup.
      for (const [path, body, type, properties] of [
        ["append-prompt", { text: "综述" }, "tui.prompt.append", { text: "综述" }],
        ["open-themes", undefined, "tui.command.execute", { command: "session.list" }],
        ["execute-command", { command: "messages_half_page_up" }, "tui.command.execute", "session.half.page.up"],
        ["execute-command", { command: "constructor" }, "tui.command.execute", "constructor"],
        ["show-toast", toast, "tui.toast.show", told],
        ["publish", { type: "tui.toast.show", properties: toast }, "tui.toast.show", told],
        ["select-session", { sessionID }, "tui.session.select", { sessionID }]
      ] as const) {
        // This request publishes no event, or it would be the next one that is read.
        assert.isTrue(await server.request("POST", "/tui/publish", { type: "session.idle", properties: { sessionID } }))
        assert.isTrue(await server.request("POST", `/tui/${path}`, body))
        const { value } = await events.next()
        assert.deepInclude(value, {
          type,
          properties: typeof properties === "string" ? { command: properties } : properties
        })
      }
      const broken = { type: "tui.toast.show", properties: { variant: "loud" } }
      assert.strictEqual((await statusOf("/tui/publish", broken))[0], 400)
      assert.deepStrictEqual(await statusOf("/tui/select-session", { sessionID: "abc" }), [400, ""])
      // With a letter added, the ID is still accepted as an ID but belongs to no session, hence
      // 404 and not 400.
      const [status, text] = await statusOf("/tui/select-session", { sessionID: `${sessionID}x` })
      assert.match(`${status} ${text}`, /^404 .*"NotFoundError"/)

      // Neither request is awaited yet, because the second completes only after the response
      // posted below.
      const next = server.request("GET", "/tui/control/next")
      const answer = server.request("POST", "/tui/control/request", { question: "哪个主题？" })
      assert.deepStrictEqual(await next, { question: "哪个主题？" })
      assert.isTrue(await server.request("POST", "/tui/control/response", { theme: "dark" }))
      assert.deepStrictEqual(await answer, { theme: "dark" })
    })
  })
)
