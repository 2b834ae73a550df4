/*
 * Runs whole turns against a started server whose model answers from a script. Each test queues
 * the replies with say, one for each request the model will get, and then sends prompts. What
 * happened is read from the event stream, the files on disk, the stored messages and the requests
 * that reached the model. Since replies are used in order, the index of a request tells which step
 * of the script it belongs to.
 */
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { PermissionRequest } from "#common/records/permission.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live("a turn works on the project's files, and streams every word at once", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, files: { "引言.tex": "第一段\n第二段\n" } })
    const filePath = join(server.project, "引言.tex")
    // Three replies for three requests: the read, the edit once the read has returned, and the
    // closing text in pieces with a pause in between.
    model.say(
      { call: "read", with: { filePath } },
      { call: "edit", with: { filePath, oldString: "第二段", newString: "结论" } },
      ["改", { wait: 50 }, "好", "了"]
    )
    yield* Effect.promise(async () => {
      const session = await server.session()
      const events = server.events()
      await events.next()
      const answer = server.prompt(session, "把第二段改成结论")
      const order: string[] = []
      let heard = ""
      for await (const { type, properties } of events) {
        order.push(type)
        if (type === "message.part.delta") heard += (properties as { readonly delta: string }).delta
        // The stream stays open after the turn, so the loop has to end itself.
        if (type === "session.idle") break
      }
      // The deltas "改", "好" and "了" must add up to exactly the text of the final answer, with
      // nothing lost or sent twice.
      assert.deepStrictEqual([heard, textOf(await answer)], ["改好了", "改好了"])
      assert.strictEqual(readFileSync(filePath, "utf8"), "第一段\n结论\n")
      assert.isBelow(order.indexOf("session.status"), order.indexOf("message.part.delta"))
      assert.strictEqual(order.filter((type) => type === "session.idle").length, 1)
    })
  })
)

it.live("a command sees the files as the edits before it in the same answer leave them", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    // Only the edit permission asks, so the write is held up while the command would be free to
    // run.
    const config = { permission: { "*": "allow", edit: "ask" } } as const
    const server = yield* startServer({ model: model.url, config })
    const script = { filePath: join(server.project, "作图.sh"), content: "echo 图" }
    // Both calls arrive in one answer, and the second runs the file that the first creates.
    // Started side by side, the command would find no script.
    model.say(
      [
        { call: "write", with: script },
        { call: "bash", with: { command: "sh 作图.sh" } }
      ],
      "好了"
    )
    yield* Effect.promise(async () => {
      const events = server.events()
      await events.next()
      const turn = server.prompt(await server.session(), "作图")
      for await (const { type, properties } of events) {
        if (type !== "permission.asked") continue
        // The command must not use this time.
        await sleep(500)
        await server.request("POST", `/permission/${(properties as PermissionRequest).id}/reply`, { reply: "once" })
        break
      }
      await turn
    })
    // The second request ends with the result of the last call, here the output of the script.
    assert.strictEqual(model.requests[1]!.body.messages.at(-1).content.trim(), "图")
  })
)

it.live("a turn waits for the user's permission, and stopping it leaves nothing running or waiting", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, config: { permission: { "*": "allow", bash: "ask" } } })
    const touched = join(server.project, "touched")
    const commands = ["touch touched 第1章 第2章 第3章", "true"]
    const calls = commands.map((command) => ({ call: "bash", with: { command } }))
    model.say(calls, "好的")
    yield* Effect.promise(async () => {
      const session = await server.session()
      const asks = () => server.request<readonly PermissionRequest[]>("GET", "/permission")
      const events = server.events()
      await events.next()
      const turn = server.prompt(session, "go")
      let unasked = commands.length
      // Counts down from 2 and leaves the loop at the second question, so both calls are waiting
      // when the turn is stopped.
      for await (const { type } of events) if (type === "permission.asked" && --unasked === 0) break
      const asked = (await asks()).map(({ metadata }) => metadata["command"])
      assert.deepStrictEqual(asked, commands)
      await server.request("POST", `/session/${session.id}/abort`)
      assert.deepStrictEqual(await asks(), [])
      // The prompt that was stopped still resolves with an assistant message instead of failing.
      assert.propertyVal((await turn).info, "role", "assistant")
      assert.isFalse(existsSync(touched))
      // "好的" is the second reply in the script. It is still there for this prompt only if the
      // stopped turn didn't ask the model again.
      assert.strictEqual(textOf(await server.prompt(session, "and now?")), "好的")
    })
  })
)

it.live("a conversation continues after the server was killed during an answer", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    model.say([{ call: "bash", with: { command: "sleep 60" } }], "I am back.")
    yield* Effect.promise(async () => {
      const session = await server.session()
      // The handler is attached at once, since the request fails while the test is busy elsewhere.
      const lost = server.prompt(session, "run it").catch(() => "lost")
      // Polls the stored messages until the call is recorded as running, so that the crash falls
      // in the middle of it.
      for (;;) {
        const parts = (await server.messages(session)).flatMap((message) => message.parts)
        if (parts.some((part) => part.type === "tool" && part.state.status === "running")) break
      }
      await server.crash()
      assert.strictEqual(await lost, "lost")
      assert.strictEqual(textOf(await server.prompt(session, "are you there?")), "I am back.")
    })
    const { messages } = (yield* model.request(1)).body
    const [call] = messages.flatMap((message: any) => message.tool_calls ?? [])
    // The interrupted call must be sent back with exactly one result, as chat APIs commonly reject
    // a call that has none.
    assert.strictEqual(messages.filter((message: any) => message.tool_call_id === call.id).length, 1)
  })
)

it.live("a conversation that exceeds the context window is summarised, and its open question still answered", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, window: 8000 })
    // The first answer reports 7100 tokens of a window of 8000, so the next prompt first triggers
    // a summary. That takes the second reply, and the question itself gets the third.
    model.say(["First answer.", { usage: { input: 7000, output: 100 } }], "Summary: herons.", "Second answer.")
    yield* Effect.promise(async () => {
      const session = await server.session()
      await server.prompt(session, `All about herons. ${"鹭".repeat(5000)}`)
      assert.strictEqual(textOf(await server.prompt(session, "And in winter?")), "Second answer.")
      // The summary replaces the history only for the model; the stored conversation keeps the
      // first answer.
      assert.include((await server.messages(session)).map(textOf), "First answer.")
    })
    // Requests count from 0: first answer, summary, then the open question together with the
    // summary.
    const told = JSON.stringify((yield* model.request(2)).body.messages)
    assert.include(told, "Summary: herons.")
    assert.include(told, "And in winter?")
    // Of a long message, only the beginning and the end are left.
    assert.notInclude(told, "鹭".repeat(1000))
  })
)
