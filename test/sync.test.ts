// Two servers that synchronise the same conversations, through crashes and broken connections.

import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { generateID } from "#common/identifier.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import type { HistoryEvent } from "#common/records/workspace.ts"
import { startServer } from "#test/server.ts"
import { textsOfSession, twoServers, workspaceID } from "#test/two-servers.ts"

it.live(
  "a server accepts complete sequences of events, each event once, and returns those that another server lacks",
  () =>
    Effect.gen(function* () {
      const server = yield* startServer({ model: "http://127.0.0.1:9" })
      yield* Effect.promise(async () => {
        const known = await server.session()
        const other = await server.session()
        for (const title of ["甲", "乙"]) await server.request("PATCH", `/session/${known.id}`, { title })
        const history = (state: object) => server.request<readonly HistoryEvent[]>("POST", "/sync/history", state)
        const names = (events: readonly HistoryEvent[]) => events.map(({ aggregate_id, seq }) => [aggregate_id, seq])
        assert.sameDeepMembers(names(await history({ [known.id]: 1 })), [
          [other.id, 0],
          [known.id, 2]
        ])

        // The same events under another session id, as if they came from another server.
        const id = generateID("session")
        const renamed = (event: HistoryEvent) => JSON.parse(JSON.stringify(event).replaceAll(known.id, id))
        const events = (await history({ [other.id]: 0 }))
          .map(renamed)
          .map(({ aggregate_id: aggregateID, ...event }) => ({
            ...event,
            id: generateID("event"),
            aggregateID
          }))
        const replay = (seqs: readonly number[]) =>
          server.request("POST", "/sync/replay", {
            directory: "",
            events: seqs.map((seq) => ({ ...events[seq % 3], seq }))
          })
        const stored = async () => (await history({})).filter(({ aggregate_id }) => aggregate_id === id).length

        await assertFails(replay([0, 1, 3]), "500")
        assert.strictEqual(await stored(), 0)
        for (const _ of [1, 2]) {
          await replay([0, 1, 2])
          assert.strictEqual(await stored(), 3)
        }
        assert.strictEqual((await server.request<Session>("GET", `/session/${id}`)).title, "乙")
        await assertFails(server.request("POST", "/sync/steal", { sessionID: id }), "400")
      })
    })
)

const assertFails = async (work: Promise<unknown>, status: string) =>
  assert.include(await work.then(() => "no failure", String), `: ${status} `)

it.live("both servers have the same conversation, whichever of them dies during a turn or a move", () =>
  Effect.gen(function* () {
    const { model, local, remote, line, ask, askThere, follow, move, prompt } = yield* twoServers
    const breakLine = async () => {
      line.cut()
      await pause(200)
      line.mend()
    }
    const cases = [
      { name: "the line breaks in a move", fault: breakLine, inMove: true },
      { name: "the other server dies in a turn", fault: remote.crash, inMove: false },
      { name: "this server dies in a move", fault: local.crash, inMove: true }
    ]
    yield* Effect.promise(async () => {
      await follow()
      model.otherwise = () => [{ wait: 50 }, "答", { wait: 150 }, "案"]
      for (const { name, fault, inMove } of cases) {
        const { id } = await ask<Session>("POST", "/session", {})
        await prompt(id, "first")
        if (!inMove) await move(id, workspaceID)
        const work = (inMove ? move(id, workspaceID) : prompt(id, "second")).catch(() => {})
        await pause(inMove ? 60 : 200)
        await fault()
        await work

        // The conversation can be continued and moved, whichever server has it now.
        await untilDone(() => prompt(id, "third"))
        await untilDone(() => move(id, workspaceID))
        await untilDone(() => prompt(id, "fourth"))
        const there = await askThere<readonly StoredMessage[]>("GET", `/session/${id}/message`)
        line.cut()
        assert.deepStrictEqual(await ask("GET", `/session/${id}/message`), there, name)
        line.mend()
        const texts = await textsOfSession(askThere, id)
        for (const text of ["first", "third", "fourth"]) assert.include(texts, text, name)
      }
    })
  })
)

it.live("a conversation that was continued on both servers is kept as two conversations", () =>
  Effect.gen(function* () {
    const { model, line, ask, askThere, follow, move, prompt } = yield* twoServers
    yield* Effect.promise(async () => {
      await follow()
      model.say("一", "二", "三")
      const { id } = await ask<Session>("POST", "/session", { title: "论文" })
      await move(id, workspaceID)
      await prompt(id, "first")
      line.cut()
      await askThere("POST", `/session/${id}/message`, { parts: [{ type: "text", text: "there" }] })
      await move(id)
      await prompt(id, "here")
      line.mend()
      await untilDone(() => move(id, workspaceID))
      assert.deepStrictEqual(await textsOfSession(askThere, id), ["first", "一", "here", "三"])
      const kept = (await askThere<readonly Session[]>("GET", "/session")).find((session) => session.id !== id)
      assert.deepStrictEqual(await textsOfSession(askThere, kept!.id), ["first", "一", "there", "二"])
      await untilDone(async () =>
        assert.deepStrictEqual(await textsOfSession(ask, kept!.id), ["first", "一", "there", "二"])
      )
    })
  })
)

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Repeats work that fails while a killed server is starting again. */
async function untilDone(work: () => Promise<unknown>) {
  for (let left = 50; ; left--) {
    try {
      return await work()
    } catch (error) {
      if (left === 0) throw error
      await pause(100)
    }
  }
}
