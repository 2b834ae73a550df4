/*
 * Sends HTTP requests to a listening server whose services are mocks, and checks the status, the
 * body and the service calls that follow. For calls that change something, makeDiary supplies
 * mocks that write into one shared array, so a test can compare both the arguments and the order.
 * The tests of failures use mocks that fail instead, and check how the error arrives at the
 * client.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Session } from "#server/history/session/session.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { Permission, PermissionNotFoundError } from "#server/session/permission.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionShare } from "#server/session/share/share.ts"
import { Question, QuestionNotFoundError } from "#server/tool/question/question.ts"
import { call, listenWith, sessionIn } from "#test/listener.ts"

/** A fake session service that records its calls. */
function makeDiary() {
  const diary: unknown[] = []
  // The push happens when the effect runs, not when it is made. So a call whose effect the route
  // never runs leaves no entry.
  const note = (...entry: readonly unknown[]) => Effect.sync(() => void diary.push(entry))
  // A tree of three levels: ses_4 is below ses_2, which is below ses_1 beside ses_3. An ID without
  // an entry has no children.
  const children: Record<string, readonly string[]> = { ses_1: ["ses_2", "ses_3"], ses_2: ["ses_4"] }
  const record = (id: string) => sessionIn(process.cwd(), id)
  const services = Layer.mergeAll(
    Layer.mock(Session, {
      // Reads such as this one aren't noted, so the expected diaries list changes only.
      get: (id) => Effect.succeed(record(id)),
      fork: (input) => Effect.as(note("fork", input), record("ses_6")),
      children: (id) => Effect.succeed((children[id] ?? []).map(record)),
      setTitle: (input) => note("title", input),
      setArchived: (input) => note("archived", input),
      remove: (id) => note("remove", id)
    }),
    Layer.mock(SessionShare, { create: (input) => Effect.as(note("create", input), record("ses_5")) }),
    Layer.mock(SessionPrompt, { cancel: (id) => note("cancel", id) })
  )
  return { diary, services }
}

it.live("passes on the given fields of a request, and no others", () =>
  Effect.gen(function* () {
    const sessionID = "ses_1"
    // Each case holds the method, path, body and expected diary. The strict comparison tells a
    // missing key from one that is undefined, so the last case proves that no "time" key is passed
    // at all.
    const cases = [
      ["POST", "/session", undefined, [["create", {}]]],
      ["POST", "/session", { title: "苍鹭", extra: 1 }, [["create", { title: "苍鹭" }]]],
      ["POST", "/session/ses_1/fork", undefined, [["fork", { sessionID }]]],
      ["POST", "/session/ses_1/fork", { messageID: "msg_1" }, [["fork", { sessionID, messageID: "msg_1" }]]],
      ["PATCH", "/session/ses_1", { title: "t" }, [["title", { sessionID, title: "t" }]]],
      ["PATCH", "/session/ses_1", { time: { archived: 5 } }, [["archived", { sessionID, time: 5 }]]],
      ["PATCH", "/session/ses_1", { time: {} }, [["archived", { sessionID }]]]
    ] as const
    for (const [method, path, body, expected] of cases) {
      // A new diary and server for each case, or else the entries of earlier cases would show up
      // in later ones.
      const { diary, services } = makeDiary()
      const { url } = yield* listenWith(services)
      const { status } = yield* call(url + path, { method, body })
      assert.deepStrictEqual([status, diary], [200, expected], `${method} ${path}`)
    }
  })
)

it.live("refuses a session with an unknown parent", () =>
  Effect.gen(function* () {
    const get = () => Effect.fail(new NotFoundError({ message: "Session not found: ses_0" }))
    // SessionShare has no "create" here, so the 404 can only come about if the parent is looked up
    // first.
    const { url } = yield* listenWith(Layer.merge(Layer.mock(Session, { get }), Layer.mock(SessionShare, {})))
    const { status } = yield* call(`${url}/session`, { method: "POST", body: { parentID: "ses_0" } })
    assert.strictEqual(status, 404)
  })
)

it.live("stops all work of a session and its children before it removes them", () =>
  Effect.gen(function* () {
    const { diary, services } = makeDiary()
    const { url } = yield* listenWith(services)
    assert.isTrue((yield* call(`${url}/session/ses_1`, { method: "DELETE" })).body)
    // Depth first, each parent before its children: ses_4 comes before ses_3 because the branch of
    // ses_2 is finished first.
    const stopped = ["ses_1", "ses_2", "ses_4", "ses_3"].map((id) => ["cancel", id])
    // Only the top session is removed by the route, and only after the last cancel.
    assert.deepStrictEqual(diary, [...stopped, ["remove", "ses_1"]])
  })
)

it.live("reports that a question or a permission request was already answered", () =>
  Effect.gen(function* () {
    const requestID = "que_1"
    const services = Layer.mergeAll(
      Layer.mock(Permission, { reply: ({ requestID }) => Effect.fail(new PermissionNotFoundError({ requestID })) }),
      Layer.mock(Question, { reject: (requestID) => Effect.fail(new QuestionNotFoundError({ requestID })) })
    )
    const { url } = yield* listenWith(services)
    const question = yield* call(`${url}/question/que_1/reject`, { method: "POST" })
    const message = "Question request not found: que_1"
    // Compares the whole body, so the "_tag" by which a client recognizes the error is part of the
    // contract.
    assert.deepStrictEqual(
      [question.status, question.body],
      [404, { _tag: "QuestionNotFoundError", requestID, message }]
    )
    const ask = yield* call(`${url}/permission/per_1/reply`, { method: "POST", body: { reply: "once" } })
    assert.deepStrictEqual([ask.status, ask.body.message], [404, "Permission request not found: per_1"])
  })
)
