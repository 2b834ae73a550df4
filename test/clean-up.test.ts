// What the server keeps for undo is cleaned while conversations go on. Whatever could be undone before can be undone after.

import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import type { Session } from "#common/records/session.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import type { WireMessage } from "#common/records/v2/wire.ts"
import { sh } from "#test/repository.ts"
import { environmentIn, scriptedConfig, startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/**
 * Builds one scripted tool call for `model.say`, which `turn` queues ahead of the closing "Done.".
 */
const bash = (command: string) => ({ call: "bash", with: { command } })
/** Three megabytes that can't be compressed. */
const scan = (name: string) => `head -c 3000000 /dev/urandom > ${name}`

const start = Effect.gen(function* () {
  const model = yield* startModel
  const server = yield* startServer({ model: model.url, files: { "论文.tex": "0\n" } })
  writeFileSync(join(server.project, "kestrune.json"), JSON.stringify(scriptedConfig(model.url)))
  // Queues two model answers before prompting: the tool call, then the text that ends the turn
  // once the tool has run. Queuing has to come first, or the prompt would find nothing scripted.
  const turn = async (session: Session, command: string) => {
    model.say(bash(command), "Done.")
    await server.prompt(session, "Go on.")
  }
  // Returns the ids of the user messages in the order the server lists them. The tests rely on
  // that order: the id at index n belongs to the turn that began in `states[n]`.
  const questions = async (session: Session) =>
    (await server.messages(session)).flatMap(({ info }) => (info.role === "user" ? [info.id] : []))
  // Asks for ascending order, so index 0 is the first message of the conversation. The last undo
  // of the first test depends on that.
  const messagesOf = async ({ id }: SessionInfoV2) => {
    const path = `/api/session/${id}/message?order=asc`
    return (await server.request<{ data: readonly WireMessage[] }>("GET", path)).data
  }
  return {
    model,
    messagesOf,
    server,
    turn,
    questions,
    revert: (session: Session, messageID: string) =>
      server.request<Session>("POST", `/session/${session.id}/revert`, { messageID }),
    unrevert: (session: Session) => server.request<Session>("POST", `/session/${session.id}/unrevert`),
    /** The files that the agent has written. */
    state: () => sh(server.project, "for file in 论文.tex 扫描.bin; do md5sum $file || true; done 2> /dev/null"),
    // `du -sm` prints the size in whole megabytes, a tab and the folder name, and `cut` keeps the
    // number. The limits in the test leave room for this rounding.
    megabytes: () => Number(sh(server.data, "du -sm snapshot | cut -f1")),
    /** Cleans the stores as another server with the same data folder does. */
    clean: () => {
      // The script runs in its own process. `JSON.stringify` turns the path into a valid string
      // literal, and `process.exit()` ends the process even if something still holds it open.
      const script = `import { Effect } from "effect"
        import { cleanStores } from "#server/project/snapshot/clean/clean-up.ts"
        await Effect.runPromise(cleanStores(${JSON.stringify(server.data)}, 0, 0))
        process.exit()`
      const env = environmentIn(dirname(dirname(server.data)))
      // Blocks until the script ends and throws if it fails. With piped output the error message
      // contains what the script wrote to stderr, which the second test matches. Evaluated code
      // resolves its `#server` import from `cwd`, so that must lie inside the package.
      execFileSync(process.execPath, ["--input-type=module", "--eval", script], {
        cwd: import.meta.dirname,
        env,
        stdio: "pipe"
      })
    }
  }
})

it.live("frees what no conversation can take back, and keeps every undo and redo", () =>
  Effect.gen(function* () {
    const { model, server, messagesOf, turn, questions, revert, unrevert, state, megabytes, clean } = yield* start
    const second = yield* Effect.promise(async () => {
      const session = await server.sessionV2()
      model.say({ call: "shell", with: { command: scan("图.tif") } }, "Done.")
      await server.request("POST", `/api/session/${session.id}/prompt`, { text: "Go on." })
      // A turn with one tool call gives two finished assistant messages, one for the call and one
      // for "Done.". Polling for 2 avoids relying on the prompt request to wait for the turn.
      const finished = async () =>
        (await messagesOf(session)).filter((message) => message.type === "assistant" && message.finish).length
      await expect.poll(finished).toBe(2)
      return session
    })
    const [session, states] = yield* Effect.promise(async () => {
      const original = await server.session()
      const found: string[] = []
      for (const command of [
        scan("扫描.bin"),
        "echo 1 >> 论文.tex",
        scan("扫描.bin"),
        "rm 扫描.bin; echo 2 > 论文.tex"
      ]) {
        // Records the files before each turn; the return below adds the final state. Four turns
        // give five states, so `states[0]` has 论文.tex with "0" and no scan, and `states[4]` is the
        // result of the last command.
        found.push(state())
        await turn(original, command)
        // Nobody can take back what the user writes.
        sh(server.project, scan("数据.bin"))
      }
      // The fork is made before its original is deleted. From here on only the fork refers to
      // these turns, so cleaning has to keep snapshots that were taken in a session that is gone.
      const fork = await server.request<Session>("POST", `/session/${original.id}/fork`, {})
      await server.request("DELETE", `/session/${original.id}`)
      const deleted = await server.session()
      // Leaves two drafts of three megabytes that belong only to a deleted conversation, so
      // cleaning can free them.
      for (const command of [scan("草稿.bin"), scan("草稿.bin"), "rm 草稿.bin"]) await turn(deleted, command)
      await server.request("DELETE", `/session/${deleted.id}`)
      return [fork, [...found, state()]] as const
    })
    const ids = yield* Effect.promise(() => questions(session))
    // Leaves an undo open while the stores are cleaned. The state to redo is then on no disk but
    // in the snapshots, and `unrevert` below needs it.
    yield* Effect.promise(() => revert(session, ids[2]!))

    // About 27 MB by now: two scans (6), four versions of the user's data (12), a picture (3) and
    // two drafts (6).
    const before = megabytes()
    // Earlier versions didn't note when they took a snapshot.
    for (const store of readdirSync(join(server.data, "snapshot"))) {
      rmSync(join(server.data, "snapshot", store, "captures"), { force: true })
    }
    for (const _ of [1, 2]) clean()
    // Two scans, a picture and the current data.
    assert.isAbove(before, 25)
    // What stays is about 12 MB: two scans (6), the picture (3) and the latest data (3). Keeping
    // the drafts or the older data would exceed the limit.
    assert.isBelow(megabytes(), 14)

    yield* Effect.promise(async () => {
      // The server is stopped abruptly first, so redo has to work from what is on disk and not
      // from memory.
      await server.crash()
      await unrevert(session)
      assert.strictEqual(state(), states.at(-1))
      // Goes from the newest question to the oldest without a redo in between, so each undo starts
      // from an undone state. The single `unrevert` afterwards has to return to the final state
      // from `states[0]`.
      for (const index of [3, 2, 1, 0]) {
        const { revert: record } = await revert(session, ids[index]!)
        assert.deepStrictEqual([record?.warning, state()], [undefined, states[index]])
      }
      await unrevert(session)
      assert.strictEqual(state(), states.at(-1))
      await server.request("POST", `/api/session/${second.id}/revert/stage`, {
        messageID: (await messagesOf(second))[0]!.id
      })
      // `grep -c` prints 0 but exits with 1 when nothing matches, so `|| true` keeps the command
      // from failing.
      assert.strictEqual(sh(server.project, "ls | grep -c 图 || true"), "0\n")
    })
  }).pipe(Effect.scoped)
)

it.live("keeps every undo while the database is away", () =>
  Effect.gen(function* () {
    const { server, turn, questions, revert, state, clean } = yield* start
    yield* Effect.promise(async () => {
      // The server must have exited before its files are moved. `kill` returns false if the
      // process is already gone; waiting for "exit" would then hang. The prefix also catches files
      // that lie beside the database under a longer name.
      const moveDatabase = async (from: string, to: string) => {
        if (server.process().kill("SIGKILL")) await once(server.process(), "exit")
        mkdirSync(to, { recursive: true })
        for (const name of readdirSync(from).filter((one) => one.startsWith("kestrune.db"))) {
          renameSync(join(from, name), join(to, name))
        }
      }
      const session = await server.session()
      const first = state()
      for (const text of [1, 2]) await turn(session, `echo ${text} > 论文.tex`)

      const [away, second] = ["away", "second"].map((name) => join(server.project, "..", name))
      await moveDatabase(server.data, away!)
      // With no database, cleaning has to fail instead of taking every snapshot for unused.
      assert.throws(clean, "No such database")
      // The server now works with a database that doesn't know the first session. Cleaning must
      // not conclude from this that the first session's snapshots are free.
      await server.crash()
      await turn(await server.session(), "echo 3 > 笔记.md")
      for (const _ of [1, 2]) clean()

      // The newer database has to leave the folder before the first one returns, since both use
      // the same file names.
      await moveDatabase(server.data, second!)
      await moveDatabase(away!, server.data)
      await server.crash()
      rmSync(join(server.project, "笔记.md"))
      await revert(session, (await questions(session))[0]!)
      assert.strictEqual(state(), first)
    })
  }).pipe(Effect.scoped)
)
