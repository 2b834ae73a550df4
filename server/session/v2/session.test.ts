/*
 * Checks creating, prompting, forking and reverting sessions, with an in-memory database and a
 * folder on disk. `inFolder` sets both up for each test and replaces the execution service with
 * one that only notes its calls, so prompts are stored but no model answers them. The revert test
 * therefore publishes the events of its steps itself, with a shell script doing the model's work.
 * Its checks depend on their order, because later ones start from the files and messages that
 * earlier ones left.
 */
import { readFileSync } from "node:fs"
import { join, relative } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Scope } from "effect"
import { Event } from "#common/records/event.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { SnapshotV2 } from "#server/project/v2/snapshot.ts"
import { Database } from "#server/runtime/database/database.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location, LocationServiceMap } from "#server/runtime/location.ts"
import { SessionExecution } from "#server/session/v2/execution.ts"
import { SessionRevertV2 } from "#server/session/v2/revert.ts"
import { SessionV2 } from "#server/session/v2/session.ts"
import { instanceIn } from "#test/instance.ts"
import { newRepository, sh } from "#test/repository.ts"

const { node } = SessionStore
const tested = LayerNode.group([
  SessionRevertV2.node,
  SessionV2.node,
  SnapshotV2.node,
  node,
  EventV2.node,
  Database.node
])

/**
 * Runs the work in a folder whose conversations are never answered. `asked` lists the calls that should start or stop a
 * run.
 */
function inFolder<A, E>(work: (folder: string, asked: string[], running: Set<string>) => Effect.Effect<A, E, any>) {
  // Both files start as 0, and the contents that the revert test expects are counted from there.
  const folder = newRepository("echo 0 > 论文.tex; echo 0 > 笔记.txt")
  const calls: string[] = []
  const running = new Set<string>()
  // The name is noted when the effect runs, not when it is made, so a call that is built but never
  // run leaves no trace.
  const ask = (what: string) => () => Effect.sync(() => void calls.push(what))
  const execution = SessionExecution.of({
    wake: ask("wake"),
    resume: ask("resume"),
    interrupt: ask("interrupt"),
    // Hands out the very set that the test holds. Adding a session's identifier to it makes that
    // session busy from the next check on.
    active: () => Effect.succeed(running)
  })
  const project = { id: "p", directory: folder }
  const instance = instanceIn(folder, Scope.makeUnsafe())
  const instances: Pick<InstanceStore["Service"], "provide"> = {
    provide: (_, work) => Effect.provideService(work, InstanceRef, instance)
  }
  // Only the listed nodes are replaced. The session, revert, snapshot, event and store services
  // are the real ones.
  const services = LayerNode.compile(tested, [
    [Database.node, Database.at(":memory:")],
    [InstanceStore.node, Layer.mock(InstanceStore, instances)],
    [Location.node, Layer.succeed(Location, { directory: folder, project, vcs: "git" })],
    [LocationServiceMap.node, Layer.mock(LocationServiceMap, {})],
    [SessionExecution.node, Layer.succeed(SessionExecution, execution)]
  ])
  // The requirements of the work are typed as any, so the cast hides a service that `tested`
  // lacks. Such a gap shows only when the test runs.
  return Effect.suspend(() => work(folder, calls, running)).pipe(Effect.provide(services)) as Effect.Effect<A, E>
}

it.live("twenty clients that create the same session at once get a single one", () =>
  inFolder((folder) =>
    Effect.gen(function* () {
      const sessions = yield* SessionV2
      const heard: PublishedEvent[] = []
      // Has to come before the sessions are created, or the count of events below would miss some.
      yield* (yield* EventV2).listen((event) => Effect.sync(() => heard.push(event)))
      const create = sessions.create({ id: "ses_same", location: { directory: folder } })
      // One effect value is run twenty times. Without a limit on concurrency, several runs can
      // find no session at first, so the second lookup inside the transaction of `create` has to
      // stop all but one from publishing.
      const made = yield* Effect.all(Array(20).fill(create), { concurrency: "unbounded" })
      // Compared as text, because equal sessions that are separate objects would count as
      // different in a set.
      assert.lengthOf(new Set(made.map((session) => JSON.stringify(session))), 1)
      assert.lengthOf(
        heard.filter(({ type }) => type === Event.SessionCreated.type),
        1
      )
      assert.lengthOf(yield* sessions.list({}), 1)
    })
  )
)

it.live("a prompt is stored once, however often it is sent, and sets the session's agent and model", () =>
  inFolder((folder, calls) =>
    Effect.gen(function* () {
      const sessions = yield* SessionV2
      const { id: sessionID } = yield* sessions.create({ location: { directory: folder } })
      const model = { id: "m", providerID: "p" }
      const input = { sessionID, id: "msg_1", prompt: { text: "看" }, agent: "plan", model }
      const admitted = yield* sessions.prompt(input)
      assert.deepStrictEqual(yield* sessions.prompt(input), admitted)
      // The repeated prompt is not stored again, but it still wakes the execution, because
      // `prompt` does so after every successful admission.
      assert.deepStrictEqual(calls, ["wake", "wake"])
      const other = yield* Effect.flip(sessions.prompt({ ...input, prompt: { text: "听" } }))
      assert.strictEqual(other._tag, "Session.InputConflictError")
      // Takes the identifier of a stored message that never was a prompt. This reaches the second
      // conflict check in `admit`, the one that looks into the message table.
      const [{ id = "" } = {}] = yield* sessions.messages({ sessionID })
      assert.strictEqual((yield* Effect.flip(sessions.prompt({ ...input, id })))._tag, "Session.InputConflictError")
      assert.deepInclude(yield* sessions.get(sessionID), { agent: "plan", model: { ...model, variant: "default" } })
      // The prompt itself is absent, because it is only admitted and no run turns it into a
      // message. The agent comes first because `admit` announces it before the model.
      assert.deepStrictEqual(
        (yield* sessions.messages({ sessionID, order: "asc" })).map(({ type }) => type),
        ["agent-switched", "model-switched"]
      )

      // Without a message identifier the fork takes the whole history, here the two switches.
      const copy = yield* sessions.fork({ sessionID })
      assert.lengthOf(yield* sessions.messages({ sessionID: copy.id }), 2)
      yield* sessions.rename({ sessionID, title: "绪论" })
      yield* sessions.remove(copy.id)
      assert.deepStrictEqual(
        (yield* sessions.list({})).map(({ title }) => title),
        ["绪论"]
      )
    })
  )
)

it.live(
  "a revert restores the files that steps have changed, can be staged again elsewhere, and can be undone or made final",
  () =>
    inFolder((folder, _asked, running) =>
      Effect.gen(function* () {
        const sessions = yield* SessionV2
        const { stage, clear, commit } = yield* SessionRevertV2
        const snapshots = yield* SnapshotV2
        const session = yield* sessions.create({ location: { directory: folder } })
        const say = makeSessionPublisher(yield* EventV2, session)
        const { id: sessionID } = session
        const read = () =>
          ["论文.tex", "笔记.txt"].map((name) => readFileSync(join(folder, name), "utf8").trim()).join(" ")

        /** Simulates a prompt, and a step that changes files with a shell script. */
        const turn = Effect.fnUntraced(function* (number: number, script: string) {
          yield* say(SessionEvent.Prompted, { messageID: `user${number}`, prompt: { text: script } })
          const assistantMessageID = `answer${number}`
          // Taken before the script runs, so that the patch below holds exactly what the script
          // changed.
          const before = (yield* snapshots.track())!
          yield* say(SessionEvent.StepStarted, {
            assistantMessageID,
            agent: "build",
            model: { id: "m", providerID: "p" }
          })
          sh(folder, script)
          const { now, patch } = (yield* snapshots.patch(before))!
          yield* say(SessionEvent.StepEnded, {
            assistantMessageID,
            finish: "stop",
            cost: 0,
            tokens: EmptyTokens,
            start: before.hash,
            snapshot: now.hash,
            files: patch?.files.map((file) => relative(snapshots.root, file)) ?? []
          })
        })
        // After the three turns `read` would give "1 0", "2 2" and "2 3", with the first number
        // from the first file.
        yield* turn(1, "echo 1 > 论文.tex")
        yield* turn(2, "echo 2 > 论文.tex; echo 2 > 笔记.txt")
        yield* turn(3, "echo 3 > 笔记.txt")

        // Goes back to the state before the second prompt, which undoes turns two and three: "2 3"
        // becomes "1 0".
        const staged = yield* stage({ sessionID, messageID: "user2" })
        assert.strictEqual(read(), "1 0")
        assert.deepStrictEqual(staged.files.map(({ path }) => path).toSorted(), ["笔记.txt", "论文.tex"])
        // The diff runs from the current files to the restored ones, so the first file goes from 2
        // to 1.
        assert.include(staged.diff, "-2\n+1")
        assert.deepStrictEqual((yield* sessions.get(sessionID)).revert, staged)
        // Six messages exist, but the fork ends with the one that the revert names: user1,
        // answer1, user2.
        assert.lengthOf(yield* sessions.messages({ sessionID: (yield* sessions.fork({ sessionID })).id }), 3)

        // Staging at a later prompt moves the files forward again, from "1 0" to "2 2", the state
        // before turn three.
        yield* stage({ sessionID, messageID: "user3" })
        assert.strictEqual(read(), "2 2")
        // An edit by hand while the revert is staged. Clearing brings back "2 3", and the edit
        // must survive in another file whose name starts alike, since the file itself holds 3
        // again.
        sh(folder, "echo mine > 笔记.txt")
        yield* clear(sessionID)
        assert.strictEqual(read(), "2 3")
        assert.include(sh(folder, "cat 笔记*"), "mine")

        running.add(sessionID)
        assert.strictEqual((yield* Effect.flip(stage({ sessionID, messageID: "user1" })))._tag, "SessionBusyError")
        // The cases below need the session idle.
        running.clear()
        const missing = yield* Effect.flip(stage({ sessionID, messageID: "none" }))
        assert.strictEqual(missing._tag, "Session.MessageNotFoundError")

        // With `files` off only the conversation is reverted, so the files stay at "2 3".
        yield* stage({ sessionID, messageID: "user2", files: false })
        assert.strictEqual(read(), "2 3")
        // Makes the revert final: everything after user2 is deleted, while user2 itself stays, and
        // the session no longer carries a revert.
        yield* commit(sessionID)
        assert.deepStrictEqual(
          (yield* sessions.messages({ sessionID, order: "asc" })).map(({ id }) => id),
          ["user1", "answer1", "user2"]
        )
        assert.isUndefined((yield* sessions.get(sessionID)).revert)
      })
    )
)
