import { assert, describe, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Scope } from "effect"
import type { AssistantMessage, Part, StoredMessage, UserMessage } from "#common/records/message.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import type { ProjectFilter } from "#server/history/session/list.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { currentInstance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import { projectIn } from "#test/instance.ts"
import { answer, question } from "#test/sample.ts"

const services = LayerNode.compile(
  LayerNode.group([Session.node, MessageV2.node, SessionTodo.node, EventV2Bridge.node, Database.node, Storage.node]),
  [[Database.node, Database.at(":memory:")]]
)

/** Runs the work inside an open folder of a project, and gives it the events that a listener receives. */
const inFolder = <A, E, R>(work: (heard: PublishedEvent<any>[]) => Effect.Effect<A, E, R>) =>
  Effect.gen(function* () {
    const { db } = yield* Database
    yield* db`INSERT INTO project (id, worktree, time_created, time_updated, sandboxes) VALUES ('p', '/论文', 0, 0, '[]')`
    const heard: PublishedEvent<any>[] = []
    yield* (yield* EventV2Bridge).listen((event) => Effect.sync(() => heard.push(event)))
    const scope = yield* Scope.make()
    const project = projectIn("/论文")
    const instance = { directory: "/论文/第_章", worktree: "/论文", project, scope }
    return yield* Effect.provideService(work(heard), InstanceRef, instance)
  }).pipe(Effect.provide(services))

const text = (id: string, { id: messageID, sessionID }: UserMessage | AssistantMessage, said = id): Part => ({
  id,
  sessionID,
  messageID,
  type: "text",
  text: said
})

describe("a conversation", () => {
  it.effect("doesn't store a new message if one of its parts can't be stored", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { id } = yield* sessions.create()
        const first = question("a", id)
        const second = question("b", id)
        yield* sessions.addMessage({ info: first, parts: [text("taken", first)] })
        const countBefore = heard.length
        const added = yield* Effect.exit(sessions.addMessage({ info: second, parts: [text("taken", second)] }))
        assert.isTrue(Exit.isFailure(added))
        assert.deepStrictEqual(yield* sessions.messages({ sessionID: id }), [
          { info: first, parts: [text("taken", first)] }
        ])
        assert.lengthOf(heard, countBefore)
      })
    )
  )

  it.effect("is read from its end, and no further than to the message that is looked for", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const messages = yield* MessageV2
        const { id } = yield* sessions.create()
        const names = Array.from({ length: 120 }, (_, index) => `m${index}`)
        for (const [index, name] of names.entries()) yield* sessions.updateMessage(question(name, id, index))
        for (const [wanted, first] of [
          ["m119", 119],
          ["m70", 70],
          ["m69", 69],
          ["unknown", 0]
        ] as const) {
          const seen: string[] = []
          const found = yield* messages.since(id, ({ info }) => seen.unshift(info.id) > 0 && info.id === wanted)
          assert.deepStrictEqual([found.map(({ info }) => info.id), seen], [names.slice(first), names.slice(first)])
        }
      })
    )
  )

  it.effect("keeps its messages in the order of their arrival, whatever clocks and identifiers say", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const messages = yield* MessageV2
        const { id } = yield* sessions.create()
        // The clock stands still and is set back; the identifiers are in another order.
        const came = [
          ["d", 5],
          ["b", 5],
          ["c", 5],
          ["a", 2],
          ["e", 9]
        ] as const
        for (const [name, created] of came) yield* sessions.updateMessage(question(name, id, created))
        yield* sessions.updateMessage(question("a", id, 2))

        const names = (yield* sessions.messages({ sessionID: id })).map(({ info }) => info.id)
        assert.deepStrictEqual(names, ["d", "b", "c", "a", "e"])

        const read: string[] = []
        let before: string | undefined
        do {
          const page = yield* messages.page({ sessionID: id, limit: 2, ...(before !== undefined && { before }) })
          read.unshift(...page.items.map(({ info }) => info.id))
          assert.strictEqual(page.more, page.cursor !== undefined)
          before = page.cursor
        } while (before !== undefined)
        assert.deepStrictEqual(read, names)
      })
    )
  )

  it.effect("adds up the cost of its steps, counting each step once", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { id } = yield* sessions.create()
        yield* sessions.updateMessage(question("q", id))
        const said = yield* sessions.updateMessage(answer("a", "q", { sessionID: id }))
        const tokens = { input: 10, output: 5, reasoning: 1, cache: { read: 3, write: 2 } }
        const step = (part: string, cost: number) =>
          ({ id: part, sessionID: id, messageID: said.id, type: "step-finish", reason: "stop", cost, tokens }) as const
        yield* sessions.updatePart(step("s1", 0.1))
        yield* sessions.updatePart(step("s2", 0.2))
        yield* sessions.updatePart(step("s1", 0.1))

        const sums = { cost: 0.3, tokens: { input: 20, output: 10, reasoning: 2, cache: { read: 6, write: 4 } } }
        assert.deepInclude(yield* sessions.get(id), sums)
        const updated = heard.filter(({ type }) => type === "session.updated").at(-1)
        assert.deepInclude(updated?.data.info, sums)

        const fork = yield* sessions.fork({ sessionID: id })
        assert.deepInclude(yield* sessions.get(fork.id), { cost: 0, tokens: EmptyTokens })
      })
    )
  )

  it.effect("can be forked up to a message, and the copied messages refer to each other", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { id } = yield* sessions.create({ title: "Herons", metadata: { a: 1 } })
        const prompt = yield* sessions.updateMessage(question("q1", id))
        yield* sessions.updatePart(text("z", prompt))
        yield* sessions.updatePart(text("b", prompt))
        yield* sessions.updateMessage(answer("a1", "q1", { sessionID: id }))
        const request = yield* sessions.updateMessage(question("q2", id))
        const place = { id: "c", sessionID: id, messageID: request.id }
        yield* sessions.updatePart({ ...place, type: "compaction", auto: true, tail_start_id: "q1" })
        yield* sessions.updateMessage(question("q3", id))

        const fork = yield* sessions.fork({ sessionID: id, messageID: "q3" })
        assert.deepInclude(fork, { title: "Herons (fork #1)", metadata: { a: 1 }, path: "第_章" })
        const copies = yield* sessions.messages({ sessionID: fork.id })
        assert.lengthOf(copies, 3)
        const [first, second, third] = copies as [StoredMessage, StoredMessage, StoredMessage]
        const texts = first.parts.map((part) => part.type === "text" && part.text)
        assert.deepStrictEqual(texts, ["b", "z"])
        assert.deepInclude(second.info, { role: "assistant", parentID: first.info.id, sessionID: fork.id })
        assert.deepInclude(third.parts[0], { tail_start_id: first.info.id, messageID: third.info.id })
        assert.lengthOf(yield* sessions.messages({ sessionID: id }), 4)
        const titles = yield* Effect.forEach([id, fork.id], (sessionID) => sessions.fork({ sessionID }))
        assert.deepStrictEqual(
          titles.map(({ title }) => title),
          ["Herons (fork #2)", "Herons (fork #3)"]
        )
      })
    )
  )

  it.effect("doesn't block other requests while it is forked, and an unfinished fork is never listed", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { db } = yield* Database
        const { id } = yield* sessions.create()
        for (let index = 0; index < 60; index++) yield* sessions.updateMessage(question(`q${index}`, id))
        const countBefore = heard.length
        const listed = Effect.map(sessions.list(), (found) => found.map((session) => session.id))
        const copied = Effect.map(
          db`SELECT 1 FROM session JOIN message ON session_id = session.id WHERE copied_by IS NOT NULL`,
          (rows) => rows.length
        )
        const begun = Effect.gen(function* () {
          const copying = yield* Effect.forkChild(sessions.fork({ sessionID: id }))
          while ((yield* copied) === 0 && copying.pollUnsafe() === undefined) yield* Effect.yieldNow
          assert.isBelow(yield* copied, 60)
          assert.deepStrictEqual(yield* listed, [id])
          assert.isUndefined(copying.pollUnsafe())
          return copying
        })

        yield* Fiber.interrupt(yield* begun)
        assert.lengthOf(yield* db`SELECT DISTINCT aggregate_id FROM event`, 1)
        const fork = yield* Fiber.join(yield* begun)
        const news = heard.slice(countBefore).map(({ type, data }) => [type, data.sessionID])
        assert.deepStrictEqual(news, [
          ["session.created", fork.id],
          ["session.updated", fork.id]
        ])
        assert.lengthOf(yield* sessions.messages({ sessionID: fork.id }), 60)
        assert.sameMembers(yield* listed, [id, fork.id])

        // As if the server had died while it wrote the copy.
        yield* db`UPDATE session SET copied_by = 'another' WHERE id = ${fork.id}`
        const next = yield* sessions.fork({ sessionID: id })
        const left = yield* db<{ id: string }>`SELECT id FROM session`
        assert.sameMembers(
          left.map((session) => session.id),
          [id, next.id]
        )
      })
    )
  )

  it.effect("is read with the text that was appended last, although the database doesn't have it yet", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { db } = yield* Database
        const { id } = yield* sessions.create()
        const said = yield* sessions.updateMessage(answer("a", "q", { sessionID: id }))
        const part = (words: string) => ({ ...text("t", said, words), type: "text", text: words }) as const
        const read = Effect.map(sessions.messages({ sessionID: id }), ([message]) => message?.parts)
        const storedText = db<{ text: string }>`SELECT data ->> 'text' AS text FROM part`

        yield* sessions.updatePart(part(""))
        yield* sessions.appendText(part("苍鹭"), "苍鹭")
        assert.deepStrictEqual(yield* read, [part("苍鹭")])
        assert.deepStrictEqual(yield* storedText, [{ text: "" }])
        yield* sessions.keepPart(part("苍鹭"))
        assert.deepStrictEqual(yield* storedText, [{ text: "苍鹭" }])
        yield* sessions.updatePart(part("苍鹭。"))
        assert.deepStrictEqual(yield* read, [part("苍鹭。")])
      })
    )
  )

  it.effect("shows a call as failed if the server that ran it is gone", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { db } = yield* Database
        const { id } = yield* sessions.create()
        const said = yield* sessions.updateMessage(answer("a", "q", { sessionID: id }))
        const state = { status: "running", input: {}, time: { start: 1 } } as const
        const call = { ...text("mine", said), type: "tool", tool: "bash", callID: "1", state } as const
        yield* sessions.updatePart(call)

        const states = (sessionID: string) =>
          Effect.map(sessions.messages({ sessionID }), ([message]) =>
            message?.parts.map((part) => part.type === "tool" && part.state.status)
          )
        assert.deepStrictEqual(yield* states(id), ["running"])
        const fork = yield* sessions.fork({ sessionID: id })
        const copied = yield* db`SELECT data ->> '$.state.status' AS status FROM part WHERE session_id = ${fork.id}`
        assert.deepStrictEqual(copied, [{ status: "error" }])

        // Earlier versions didn't store which server wrote a message.
        yield* db`UPDATE message SET server = NULL`
        assert.deepStrictEqual(yield* states(id), ["error"])
        const countBefore = heard.length
        assert.deepStrictEqual(yield* states(id), ["error"])
        assert.lengthOf(heard, countBefore)
      })
    )
  )

  it.effect("leaves nothing behind when it is deleted, and late writes don't bring it back", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const todos = yield* SessionTodo
        const storage = yield* Storage
        const { db } = yield* Database
        const { id } = yield* sessions.create()
        const child = yield* sessions.create({ parentID: id })
        const grandchild = yield* sessions.create({ parentID: child.id })
        const prompt = yield* sessions.updateMessage(question("q", id))
        yield* sessions.updatePart(text("t", prompt))
        yield* todos.update({ sessionID: id, todos: [{ content: "看", status: "pending", priority: "high" }] })
        assert.deepStrictEqual(yield* todos.get(id), [{ content: "看", status: "pending", priority: "high" }])
        for (const owner of [id, child.id]) yield* storage.write(["session_diff", owner], [{ patch: "+论文" }])

        yield* sessions.remove(id)
        yield* sessions.updateMessage(prompt)
        yield* sessions.updatePart(text("late", prompt))

        const deleted = heard.filter(({ type }) => type === "session.deleted").map(({ data }) => data.sessionID)
        assert.sameMembers(deleted, [id, child.id, grandchild.id])
        assert.strictEqual(heard.at(-1)?.type, "session.deleted")
        for (const table of ["session", "message", "part", "todo", "event", "event_sequence"]) {
          assert.lengthOf(yield* db`SELECT * FROM ${db(table)}`, 0, table)
        }
        assert.isEmpty(yield* storage.list([]))
        const again = yield* Effect.exit(sessions.remove(id))
        assert.isTrue(Exit.isFailure(again))
      })
    )
  )

  it.effect("can't overwrite a message or part of another conversation", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const mine = yield* sessions.create()
        const other = yield* sessions.create()
        const prompt = yield* sessions.updateMessage(question("q", mine.id))
        yield* sessions.updatePart(text("t", prompt))
        const foreign = yield* sessions.updateMessage(question("other", other.id))
        assert.isTrue(Exit.isFailure(yield* Effect.exit(sessions.updateMessage(question("q", other.id)))))
        assert.isTrue(Exit.isFailure(yield* Effect.exit(sessions.updatePart(text("t", foreign, "stolen")))))
        const [kept] = yield* sessions.messages({ sessionID: mine.id })
        assert.deepStrictEqual(kept, { info: prompt, parts: [text("t", prompt)] })
      })
    )
  )

  it.effect("keeps the title that the user chose when another one is generated", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const sessions = yield* Session
        const { id } = yield* sessions.create()
        yield* sessions.setGeneratedTitle({ sessionID: id, title: "made" })
        assert.strictEqual((yield* sessions.get(id)).title, "made")
        yield* sessions.setTitle({ sessionID: id, title: "chosen" })
        yield* sessions.setGeneratedTitle({ sessionID: id, title: "made again" })
        assert.strictEqual((yield* sessions.get(id)).title, "chosen")
      })
    )
  )
})

it.effect("the sessions of a folder are listed by their last use", () =>
  inFolder(() =>
    Effect.gen(function* () {
      const sessions = yield* Session
      const older = yield* sessions.create({ title: "older" })
      const newer = yield* sessions.create({ title: "newer", parentID: older.id })
      yield* sessions.setArchived({ sessionID: newer.id, time: 5 })
      const instance = yield* InstanceRef
      yield* Effect.provideService(sessions.create(), InstanceRef, { ...instance!, directory: "/论文/第1章" })

      const titles = (filter?: Partial<ProjectFilter>) =>
        Effect.map(sessions.list(filter), (found) => found.map(({ title }) => title))
      assert.deepStrictEqual(yield* titles(), ["newer", "older"])
      yield* sessions.updateMessage(question("q", older.id, 10))
      assert.deepStrictEqual(yield* titles(), ["older", "newer"])
      assert.deepStrictEqual(yield* titles({ roots: true }), ["older"])
      assert.deepStrictEqual(yield* titles({ search: "NEW" }), ["newer"])
      assert.deepStrictEqual(yield* titles({ search: "n%w" }), [])
      assert.deepStrictEqual(yield* titles({ start: 10 }), ["older"])

      // The folder was moved, and a symbolic link was left at its old place.
      const found = Effect.provideService(titles({ alias: older.directory }), InstanceRef, {
        ...instance!,
        directory: "/大盘/论文"
      })
      assert.deepStrictEqual(yield* found, ["older", "newer"])
    })
  )
)

it.effect("the session that was used last is listed first, even if the clock ran ahead before", () =>
  inFolder(() =>
    Effect.gen(function* () {
      const sessions = yield* Session
      const one = yield* sessions.create({ title: "one" })
      const other = yield* sessions.create({ title: "other" })
      const steps = [
        [sessions.updateMessage(question("ahead", other.id, 8_000_000)), "other"],
        [sessions.updateMessage(question("right", one.id, 20)), "one"],
        [sessions.updateMessage(question("again", other.id, 30)), "other"],
        [sessions.setTitle({ sessionID: one.id, title: "renamed" }), "renamed"],
        [sessions.create({ title: "new" }), "new"]
      ] as const
      for (const [use, first] of steps) {
        yield* use
        assert.strictEqual((yield* sessions.list())[0]?.title, first)
      }
    })
  )
)

it.effect("the sessions below a folder are listed without those of a folder with a similar name", () =>
  inFolder(() =>
    Effect.gen(function* () {
      const sessions = yield* Session
      const instance = yield* currentInstance
      for (const title of ["my_paper", "my_paper/图", "my-paper/图", "my_papers"]) {
        yield* Effect.provideService(sessions.create({ title }), InstanceRef, {
          ...instance,
          directory: `/论文/${title}`
        })
      }
      const below = yield* sessions.list({ path: "my_paper" })
      assert.sameMembers(
        below.map(({ title }) => title),
        ["my_paper", "my_paper/图"]
      )
      assert.lengthOf(yield* sessions.list({ scope: "project" }), 4)
    })
  )
)

it.effect("a session with a damaged row can be listed and deleted, and is denied everything", () =>
  inFolder(() =>
    Effect.gen(function* () {
      const sessions = yield* Session
      const { id } = yield* sessions.create({ title: "苍鹭" })
      yield* (yield* Database).db`UPDATE session SET metadata = '{"a', permission = '[{', model = '[]', revert = '{}'`
      const [listed] = yield* sessions.list()
      assert.deepInclude(listed, { title: "苍鹭", permission: [{ permission: "*", pattern: "*", action: "deny" }] })
      yield* sessions.remove(id)
    })
  )
)
