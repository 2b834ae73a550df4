// Conversations under "/api/" on the real server, with a scripted model.

import { once } from "node:events"
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect, Schema } from "effect"
import { REVERT_PHRASES } from "#common/phrases/revert-warning.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { SetBack } from "#common/records/session.ts"
import type { RevertState } from "#common/records/v2/session.ts"
import type { WireMessage } from "#common/records/v2/wire.ts"
import { WireEventSchema } from "#server/http/v2/event-schema.ts"
import { sh } from "#test/repository.ts"
import { scriptedConfig, startServer } from "#test/server.ts"
import { skipWithout } from "#test/skip.ts"
import { startModel } from "#test/stand-in/model.ts"
import { sentMessages, until } from "#test/with-session.ts"

/**
 * An event as it arrives, or as the history returns it. Events with `durable` are the ones that
 * the history keeps, and `seq` is their place in it. `data` differs with the type, so it is left
 * untyped.
 */
interface Item {
  readonly type: string
  readonly created: number
  readonly durable?: { readonly seq: number }
  readonly location?: unknown
  readonly data: any
}
/**
 * `next` goes into the following request in place of the order.
 */
interface Page {
  readonly data: readonly WireMessage[]
  readonly cursor: { readonly next?: string }
}

/**
 * By default a decoder drops fields that the schema doesn't name. Here such a field is an error,
 * so an event can't carry anything undescribed.
 */
const decodeEvent = Schema.decodeUnknownSync(WireEventSchema, { onExcessProperty: "error" })

/** Fails if the event doesn't match the description of the API. */
function readEvent(text: string): Item {
  // The parsed JSON itself is returned and the decoded value is dropped, so the tests compare what
  // the server has sent.
  const event = JSON.parse(text)
  decodeEvent(event)
  return event
}

/**
 * Starts the scripted model first, since the server's settings need its address. `window` goes
 * into the description of the model. The other keys are merged at the top level, so a given
 * `permission` replaces a whole earlier one. The project begins with the settings file and a
 * one-line 论文.tex, which many tests read or change.
 */
const start = Effect.fnUntraced(function* ({ window, ...config }: ConfigInfo & { readonly window?: number } = {}) {
  const model = yield* startModel
  const settings = JSON.stringify({ ...scriptedConfig(model.url, window), ...config })
  const files = { "kestrune.json": settings, "论文.tex": "白鹭\n" }
  const server = yield* startServer({ model: model.url, files })
  const place = `location%5Bdirectory%5D=${encodeURIComponent(server.project)}`
  // The result lies under `data` and is unwrapped here; an undefined answer stays undefined. Calls
  // that need a neighbour of `data`, such as `cursor` or `hasMore`, use `server.request` directly.
  const request = async <A>(method: string, path: string, body?: unknown) =>
    (await server.request<{ data: A }>(method, `/api/${path}`, body))?.data
  // Oldest first, so index 0 is the first prompt and `.at(-1)` the latest message.
  const messages = (id: string) => request<Page["data"]>("GET", `session/${id}/message?order=asc`)

  // Nothing connects until the first `next()`. The generator then yields the events of the whole
  // server, not of one session.
  const events = async function* (): AsyncGenerator<Item> {
    const { body } = await fetch(server.address("/api/event"))
    let rest = ""
    // The decoder stream holds back a character whose bytes are split between two chunks, which
    // happens easily with Chinese text.
    for await (const text of body!.pipeThrough(new TextDecoderStream())) {
      const frames = (rest + text).split("\n\n")
      // A blank line ends a frame, but a chunk can end anywhere. From `data: 1\n\nda` the first
      // frame is used, and `da` waits in `rest` for the next chunk. After a chunk that ends with
      // the blank line, `rest` is empty.
      rest = frames.pop() ?? ""
      for (const frame of frames) if (frame.startsWith("data: ")) yield readEvent(frame.slice("data: ".length))
    }
  }
  /** Sends a prompt to a session, and returns the session's events up to the first one of the type `end`. */
  const turn = async (sessionID: string, text: string, end = /^session\.execution\.(succeeded|failed)$/, more = {}) => {
    const stream = events()
    // This first `next()` opens the connection. The prompt must wait for the greeting, or the
    // first events of the run could pass before anyone listens.
    assert.strictEqual((await stream.next()).value?.type, "server.connected")
    await request("POST", `session/${sessionID}/prompt`, { text, ...more })
    const heard: Item[] = []
    for await (const item of stream) {
      // The event that ends the turn is added before the loop stops, so callers find it with
      // `.at(-1)`. `end` looks at the type alone, so an event of another session with that type
      // would also end the turn.
      if (item.data.sessionID === sessionID) heard.push(item)
      // Leaving the loop also ends the generator, which cancels the response body and so closes
      // the connection.
      if (end.test(item.type)) break
    }
    return heard
  }
  return { model, server, place, request, create: server.sessionV2, messages, turn }
})

it.live("a conversation is a sequence of numbered events, and can be paged through after a crash", () =>
  Effect.gen(function* () {
    const { model, server, create, turn } = yield* start()
    yield* Effect.promise(async () => {
      // Twenty requests at once ask for the same id. All must get the same session, and the count
      // at the end of the test shows that it was created once.
      const made = await Promise.all(Array.from({ length: 20 }, () => create({ id: "ses_1" })))
      assert.lengthOf(new Set(made.map((session) => JSON.stringify(session))), 1)

      // Each argument answers one request to the model: first a tool call, then, once its result
      // is there, a text in two pieces.
      model.say({ call: "read", with: { path: "论文.tex" } }, ["它说", "白鹭。"])
      const heard = await turn("ses_1", "读")
      const steps = heard.filter(({ type }) => /promoted|step\.started|text|tool\.(called|success)/.test(type))
      // Each row is the type with its piece of text or, without one, its ordinal. Tool and step
      // events have neither, hence undefined. Two `step.started` stand for the two requests to the
      // model.
      assert.deepStrictEqual(
        steps.map(({ type, data }) => [type.replace("session.", ""), data.delta ?? data.ordinal]),
        [
          ["input.promoted", undefined],
          ["step.started", undefined],
          ["tool.called", undefined],
          ["tool.success", undefined],
          ["step.started", undefined],
          ["text.started", 0],
          ["text.delta", "它说"],
          ["text.delta", "白鹭。"],
          ["text.ended", 0]
        ]
      )
      // The second request has to bring the result of the read, which is the content of the file.
      assert.include(JSON.stringify(model.requests[1]?.body), "白鹭")
      // Not "/", although the folder belongs to no repository.
      assert.include(JSON.stringify(model.requests[0]?.body), String.raw`root folder: ${server.project}\n`)

      // What is read from here on must come from storage, because the memory of the first process
      // is gone.
      await server.crash()
      // Reads one message at a time. The order is named once; after that the cursor alone has to
      // carry both place and direction. An empty page ends the loop, so the last page with a
      // message must still give a cursor.
      const read = async (order: string) => {
        const ids: string[] = []
        let query = `order=${order}`
        while (true) {
          const page = await server.request<Page>("GET", `/api/session/ses_1/message?limit=1&${query}`)
          if (page.data.length === 0) return ids
          ids.push(...page.data.map(({ id }) => id))
          query = `cursor=${page.cursor.next}`
        }
      }
      // Pairs the id of each message that an event has brought with the number of that event. The
      // stored messages must have the same ids and numbers, in the same order.
      const begun = heard.flatMap(({ data, durable }) => (data.message ? [[data.message.id, durable?.seq]] : []))
      assert.deepStrictEqual(
        await read("asc"),
        begun.map(([id]) => id)
      )
      assert.deepStrictEqual(await read("desc"), (await read("asc")).toReversed())

      // Events without `durable`, such as pieces of text, are not in the history. `location` is
      // removed because the history returns events without it.
      const stored = heard.flatMap(({ location: _, ...event }) => (event.durable ? [event] : []))
      const missed: Item[] = []
      // Asks for the one event after the last that is known. It starts from the number of the
      // first stored event, so that event itself isn't returned, and the comparison below leaves
      // it out with `slice(1)`.
      for (let hasMore = true, after = stored[0]!.durable!.seq; hasMore; after = missed.at(-1)!.durable!.seq) {
        const path = `/api/session/ses_1/history?limit=1&after=${after}`
        const page = await server.request<{ data: readonly Item[]; hasMore: boolean }>("GET", path)
        missed.push(...page.data)
        hasMore = page.hasMore
      }
      assert.deepStrictEqual(missed, stored.slice(1))
      // The server has the same database open, so this connection only reads and waits up to five
      // seconds for a lock. `using` closes it at the end of the block, even if an assertion fails.
      using database = new DatabaseSync(join(server.data, "kestrune.db"), { readOnly: true, timeout: 5000 })
      const rows = database.prepare("SELECT id, seq FROM session_message ORDER BY seq").all()
      assert.deepStrictEqual(
        rows.map(({ id, seq }) => [id, seq]),
        begun
      )
      const created = database.prepare("SELECT count(*) AS count FROM event WHERE type LIKE 'session.created%'").get()
      assert.strictEqual(created?.["count"], 1)
    })
  })
)

it.live("a long output reaches the model in part, with the name of the file that holds all of it", () =>
  Effect.gen(function* () {
    const { model, server, create, turn } = yield* start()
    yield* Effect.promise(async () => {
      // 行 takes three bytes in UTF-8, so with digits and line breaks this is about 169,000 bytes,
      // more than three times what the model may be told.
      const long = Array.from({ length: 20_000 }, (_, index) => `行${index}`).join("\n")
      writeFileSync(join(server.project, "long.txt"), long)
      const { id } = await create()
      model.say({ call: "shell", with: { command: "cat long.txt", description: "reads" } }, "好")
      await turn(id, "读")
      // The first request asks for the command, so the second is the one that carries its output.
      const told = model.requests[1]?.body.messages.find(({ role }: { role: string }) => role === "tool").content
      assert.isAtMost(Buffer.byteLength(told), 51_200)
      // The shortened output must name an absolute path whose last part begins with `tool_`. The
      // whole text is looked for in that file, so nothing may be lost in the middle either.
      const [file] = /\/\S*tool_\w+/.exec(told) ?? []
      assert.include(readFileSync(file!, "utf8"), long)
    })
  })
)

it.live("a conversation can continue after a crash during a tool call", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, messages } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      // The command prints a line and then sleeps for longer than the test needs, so the crash
      // comes while it still runs. No second answer is scripted, because the model isn't asked
      // again before the crash.
      model.say({ call: "shell", with: { command: "echo 一; sleep 30", description: "waits" } })
      const progress = (await turn(id, "等", /^session\.tool\.progress$/)).at(-1)?.data
      assert.deepStrictEqual(progress?.metadata, { output: "一\n" })
      await server.crash()

      model.say("好了")
      await turn(id, "继续")
      const sent: readonly any[] = model.requests.at(-1)?.body.messages
      // A provider refuses a conversation in which a tool call has no result. The interrupted call
      // must therefore be sent with exactly one result, under the same id.
      const calls = sent.flatMap((message) => message.tool_calls?.map((call: any) => call.id) ?? [])
      assert.lengthOf(calls, 1)
      assert.deepStrictEqual(
        sent.flatMap((message) => message.tool_call_id ?? []),
        calls
      )
      const last = (await messages(id)).at(-1)
      assert.deepInclude(last?.type === "assistant" ? last.content[0] : undefined, { type: "text", text: "好了" })
    })
  })
)

it.live("a file change waits for permission, can be allowed permanently, and is reverted with its answer", () =>
  Effect.gen(function* () {
    // Everything except edits is allowed, so the read goes through and the write is the first
    // thing that waits.
    const { model, server, create, turn, request } = yield* start({ permission: { "*": "allow", edit: "ask" } })
    yield* Effect.promise(async () => {
      const file = join(server.project, "论文.tex")
      sh(server.project, "git init -q; git remote add origin https://git.test/paper.git")
      const { id } = await create()
      const look = { call: "read", with: { path: "论文.tex" } }
      const write = { call: "write", with: { path: "论文.tex", content: "苍鹭\n" } }
      model.say(look, write, "改好了")
      // The turn ends at the question, while the run is still waiting. The file must be unchanged
      // until the reply.
      const asked = (await turn(id, "改", /^permission\.v2\.asked$/)).at(-1)?.data
      assert.deepInclude(asked, { sessionID: id, action: "edit" })
      assert.strictEqual(readFileSync(file, "utf8"), "白鹭\n")
      // She writes this file during the run. The revert below must neither list it nor remove it.
      const note = join(server.project, "笔记.md")
      writeFileSync(note, "她写的\n")

      // Not awaited yet: the run can't succeed before the reply is sent, so waiting here would
      // block the test.
      const over = turn(id, "好吗", /^session\.execution\.succeeded$/)
      model.say("很好")
      await request("POST", `session/${id}/permission/${asked.id}/reply`, { reply: "always" })
      await over
      assert.strictEqual(readFileSync(file, "utf8"), "苍鹭\n")
      // A received copy names the same remote repository, and so belongs to the same project.
      const copy = `${server.project}-copy`
      cpSync(server.project, copy, { recursive: true })
      const approvedIn = (folder: string) =>
        request<readonly unknown[]>("GET", `permission/saved?location%5Bdirectory%5D=${encodeURIComponent(folder)}`)
      // The reply `always` is stored for this folder, and its copy doesn't inherit it: one saved
      // permission here, none there.
      assert.lengthOf((await approvedIn(server.project)) ?? [], 1)
      assert.lengthOf((await approvedIn(copy)) ?? [], 0)

      // The first message is the user's prompt, so a revert to it takes back all that the
      // assistant has done.
      const [first] = (await request<Page["data"]>("GET", `session/${id}/message?order=asc`)) ?? []
      const staged = await request<RevertState>("POST", `session/${id}/revert/stage`, { messageID: first!.id })
      assert.deepStrictEqual(
        staged?.files.map(({ path }) => path),
        ["论文.tex"]
      )
      assert.deepStrictEqual(
        [file, note].map((path) => readFileSync(path, "utf8")),
        ["白鹭\n", "她写的\n"]
      )
      // Clearing a staged revert is the redo: the assistant's version comes back.
      await request("POST", `session/${id}/revert/clear`)
      assert.strictEqual(readFileSync(file, "utf8"), "苍鹭\n")
    })
  })
)

it.live("a patch tells the model which other lines the user has changed since it read the file", () =>
  Effect.gen(function* () {
    const { model, server, create, turn } = yield* start({ permission: { "*": "allow" } })
    yield* Effect.promise(async () => {
      const file = join(server.project, "论文.tex")
      writeFileSync(file, "引言\n方法\n结果\n")
      const { id } = await create()
      // The asterisks are put before each of the three entries further down. The second entry has
      // several lines, of which just the first gets them, as the patch format wants.
      const patch = ["Begin Patch", "Update File: 论文.tex\n@@\n-结果\n+讨论", "End Patch"]
      model.say({ call: "read", with: { path: "论文.tex" } }, "读了")
      await turn(id, "读")
      writeFileSync(file, "绪论\n方法\n结果\n")
      model.say({ call: "apply_patch", with: { patchText: patch.map((line) => `*** ${line}`).join("\n") } }, "改好了")
      await turn(id, "改")
      assert.match(sentMessages(model), /Patch applied successfully.*论文\.tex was also changed.*: line 1 is different/)
    })
  })
)

it.live("a revert leaves files that were in no snapshot as they are, and names them", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, request } = yield* start({ permission: { "*": "allow" } })
    yield* Effect.promise(async () => {
      const { id } = await create()
      // Prepares three files that the snapshot doesn't cover: one in an ignored folder, one
      // outside that is reached through a link, and one of 101 MB. `truncate` makes the large one
      // without writing its content.
      sh(
        server.project,
        "echo 数据/ > .gitignore; mkdir 数据; touch 数据/一.csv; touch ../库.bib; ln -s ../库.bib .; truncate -s 101M 扫描.tif"
      )
      // A fourth case: a file beside the project folder, which the write tool changes by its
      // absolute path.
      const outside = join(dirname(server.project), "文献.bib")
      // `tee` follows the link, so it changes the file outside the project and not the link.
      const command = "echo 1 | tee 论文.tex 数据/一.csv 库.bib; truncate -s 1M 扫描.tif"
      model.say(
        [
          { call: "shell", with: { command, description: "changes" } },
          { call: "write", with: { path: outside, content: "1\n" } }
        ],
        "好了"
      )
      await turn(id, "改")
      const [first] = (await request<Page["data"]>("GET", `session/${id}/message?order=asc`)) ?? []
      const staged = await request<RevertState>("POST", `session/${id}/revert/stage`, { messageID: first!.id })
      assert.match(
        staged?.warning ?? "",
        /: 扫描\.tif \(no copy was kept[^)]*\), 一\.csv \([^)]*\), 文献\.bib \([^)]*\), 库\.bib \([^)]*\)\.$/
      )
      // The paper is back at its old text. The ignored file keeps the 1 of the command, and the
      // scan keeps its new size of 1 MB, which is 1,048,576 bytes.
      assert.strictEqual(sh(server.project, "cat 论文.tex 数据/一.csv; stat -c %s 扫描.tif"), "白鹭\n1\n1048576\n")
    })
  })
)

it.live("a revert takes away empty folders that a command has made, and ends its programs", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, request } = yield* start({ permission: { "*": "allow" } })
    yield* Effect.promise(async () => {
      const { id } = await create()
      // With `nohup` and `&` the loop outlives the command that has started it, and goes on adding
      // a line every tenth of a second. A revert that left it running would see its work undone at
      // once.
      const command = "mkdir -p 图/旧; nohup sh -c 'while sleep 0.1; do echo 1 >> 论文.tex; done' > /dev/null 2>&1 &"
      model.say({ call: "shell", with: { command, description: "works" } }, "在运行")
      await turn(id, "跑")
      const [first] = (await request<Page["data"]>("GET", `session/${id}/message?order=asc`)) ?? []
      const staged = await request<RevertState>("POST", `session/${id}/revert/stage`, { messageID: first!.id })
      assert.include(staged?.warning, REVERT_PHRASES.programs)
      // Both folders are empty, so no file could show that they are new.
      assert.isFalse(existsSync(join(server.project, "图")))
      const state = () => readFileSync(join(server.project, "论文.tex"), "utf8")
      const before = state()
      // A loop that still ran would add several lines in this half second.
      await setTimeout(500)
      assert.strictEqual(state(), before)
    })
  })
)

it.live("a second revert that fails leaves the files as the first one has left them, and a redo saves her text", () =>
  Effect.gen(function* () {
    const { model, server, create, messages, turn, request } = yield* start({ permission: { "*": "allow" } })
    yield* Effect.promise(async () => {
      const { id } = await create()
      // The pattern also matches a second file whose name begins the same way. The last check
      // needs this, as it expects two texts.
      const read = () => sh(server.project, "cat 论文*")
      // Two turns, each with its own prompt: the first leaves 一, the second leaves 二 and a new
      // folder 表 with a file in it.
      for (const command of ["echo 一 > 论文.tex", "echo 二 > 论文.tex; mkdir 表; echo 二 > 表/一"]) {
        model.say({ call: "shell", with: { command, description: "works" } }, "好了")
        await turn(id, "改")
      }
      const [first, second] = (await messages(id)).filter(({ type }) => type === "user")
      const stage = (messageID: string) => request("POST", `session/${id}/revert/stage`, { messageID })
      await stage(second!.id)
      // The first revert has removed the folder 表, so the name is free for a file of hers. It
      // stands in the way of the next revert.
      sh(server.project, "echo 她的 > 表")
      // `then(String, String)` turns a success and a failure alike into text, so an unexpected
      // success fails the assertion and shows its value.
      assert.include(await stage(first!.id).then(String, String), "RevertIncompleteError")
      assert.strictEqual(read(), "一\n")
      // With the obstacle gone she writes into the paper itself. The redo brings back 二, but must
      // keep her text in a file beside it.
      sh(server.project, "rm 表; echo 她的 > 论文.tex")
      await request("POST", `session/${id}/revert/clear`)
      assert.strictEqual(read(), "她的\n二\n")
    })
  })
)

it.live(
  "a revert keeps what the user saves during a command: in its place if that only reads, outside if it may write",
  () =>
    Effect.gen(function* () {
      const { model, server, create, turn, request } = yield* start({ permission: { "*": "allow" } })
      yield* Effect.promise(async () => {
        const shell = (command: string) => ({ call: "shell", with: { command, description: "looks" } })
        const file = join(server.project, "论文.tex")
        const results: unknown[] = []
        // Neither command makes a file to wait for here, so the save is timed: 0.7 seconds after
        // the model was asked, within the 1.5 seconds of sleep.
        const whileReading = () => setTimeout(700)
        // The file `begun` shows that the command is running, so her save falls within it.
        const whileWriting = () => until(() => existsSync(join(server.project, "begun")))
        for (const [command, moment] of [
          ["cat 论文.tex; sleep 1.5", whileReading],
          ["touch begun; sleep 1.5", whileWriting]
        ] as const) {
          writeFileSync(file, "白鹭\n")
          // Forgets the requests of the round before, so that `model.request(0)` waits for one of
          // this round.
          model.forget()
          model.say(shell(command), "好了")
          const { id } = await create()
          // Runs beside the lines below, because her save has to happen before the command ends.
          const over = turn(id, "看")
          await Effect.runPromise(model.request(0))
          await moment()
          writeFileSync(file, "她写的\n")
          await over
          const [first] = (await request<Page["data"]>("GET", `session/${id}/message?order=asc`)) ?? []
          const staged = await request<RevertState>("POST", `session/${id}/revert/stage`, { messageID: first!.id })
          // Lists the folders into which a revert has moved the user's versions. If there is none,
          // `setBack` and `kept` are undefined.
          const [setBack] = await server.request<readonly SetBack[]>("GET", `/session/${id}/set-back`)
          const kept = setBack && readFileSync(join(setBack.folder, "论文.tex"), "utf8")
          results.push([readFileSync(file, "utf8"), kept, staged?.warning])
        }
        // Each row has the text in the project, the text set aside, and the warning. `cat` can't
        // have written, so her text is known to be hers and stays. `touch` might have, so the file
        // goes back to 白鹭 and her version is kept outside. Nothing is lost, so neither case warns.
        assert.deepStrictEqual(results, [
          ["她写的\n", undefined, undefined],
          ["白鹭\n", "她写的\n", undefined]
        ])
      })
    })
)

it.live("an unfinished answer can be read by a client that connects late, and after a crash", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, messages, request } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      // Lists the parts of all answers in order: the text of a part that has one, otherwise the
      // status of the tool call.
      const texts = async () =>
        (await messages(id))?.flatMap((message) =>
          message.type === "assistant"
            ? message.content.map((item) => ("text" in item ? item.text : item.state.status))
            : []
        )
      // The wait of a minute keeps the answer open, so all that follows up to the crash happens in
      // the middle of it.
      model.say([{ thinking: "想一想" }, "白鹭", { wait: 60_000 }])
      const heard = await turn(id, "写", /^session\.text\.delta$/)
      assert.deepInclude(heard.at(-1)?.data, { delta: "白鹭", offset: 0 })
      assert.deepStrictEqual(await texts(), ["想一想", "白鹭"])
      // The model is still answering, so this prompt has to wait. It must survive the crash too.
      await request("POST", `session/${id}/prompt`, { text: "再写" })
      await setTimeout(1300)
      await server.crash()

      assert.deepStrictEqual(await texts(), ["想一想", "白鹭"])
      // The broken answer comes before the waiting prompt, and is marked as aborted although no
      // one stopped it.
      const [cut, waiting] = (await messages(id))?.slice(-2) ?? []
      assert.deepInclude(waiting, { type: "user", text: "再写" })
      assert.deepInclude(cut, { error: { type: "MessageAbortedError", message: "Aborted" } })
      using database = new DatabaseSync(join(server.data, "kestrune.db"), { readOnly: true, timeout: 5000 })
      const events = database.prepare("SELECT data FROM event WHERE type LIKE 'session.next.text.%'").all()
      // The pieces are joined, so a text that was stored twice, before and after the crash, would
      // show here as 白鹭白鹭.
      assert.strictEqual(events.map(({ data }) => JSON.parse(String(data)).text ?? "").join(""), "白鹭")

      model.say("好")
      await turn(id, "继续")
      // The next request must also contain the unfinished text, or the model would not know what
      // it has already said.
      assert.include(JSON.stringify(model.requests.at(-1)?.body), "白鹭")
    })
  })
)

it.live("a retried call to the provider leaves nothing in the conversation, and a stopped retry leaves an error", () =>
  Effect.gen(function* () {
    const { model, create, turn, request, messages } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      // Gives one entry for each answer: its error if it has one, otherwise the reason for which
      // it finished.
      const answers = async () =>
        (await messages(id))?.flatMap((message) =>
          message.type === "assistant" ? [message.error?.message ?? message.finish] : []
        )
      model.say({ status: 503 }, "好")
      const heard = await turn(id, "写")
      assert.include(
        heard.map(({ type }) => type),
        "session.retry.scheduled"
      )
      // One entry, not two: the refused call has left no message of its own.
      assert.deepStrictEqual(await answers(), ["stop"])

      // No answer follows in the script, and the turn ends as soon as the retry is planned. The
      // interrupt below thus meets a run that is waiting.
      model.say({ status: 503 })
      await turn(id, "再写", /^session\.retry\.scheduled$/)
      await request("POST", `session/${id}/prompt`, { text: "等一等" })
      await request("POST", `session/${id}/interrupt`)
      // The finished answer of the first prompt, and the error of the stopped one.
      assert.lengthOf((await answers()) ?? [], 2)
      // The stopped prompt gets no answer, but stays in the conversation.
      assert.deepInclude((await messages(id))?.at(-1), { type: "user", text: "等一等" })

      const all = model.requests.length
      model.say("摘要")
      await request("POST", `session/${id}/compact`)
      // The summary isn't awaited by the request, so the test looks until it is the last message.
      while ((await messages(id))?.at(-1)?.type !== "compaction") await setTimeout(50)
      // The summary takes one request. One more would mean that the stopped prompt had been
      // started after all.
      assert.lengthOf(model.requests, all + 1)
    })
  })
)

it.live("an answer that breaks off is repeated once, and the user can go on from its text", () =>
  Effect.gen(function* () {
    const { model, create, turn } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      // Shows the last request in short: the text of each earlier answer, and `…` for the message
      // with the given prompt. Other messages are left out.
      const written = (prompt: string) =>
        model.requests
          .at(-1)
          ?.body.messages.flatMap(({ role, content }: { role: string; content: string }) =>
            role === "assistant" ? [content] : content.includes(prompt) ? ["…"] : []
          )
      // Both the answer and its repetition are cut off. There are two requests in all, so there is
      // no third attempt.
      model.say(["一段", { end: "cut" }], ["两段", { end: "cut" }])
      await turn(id, "写")
      assert.lengthOf(model.requests, 2)
      // The repeated request doesn't contain the piece that was cut off; the model starts anew.
      assert.deepStrictEqual(written("写"), ["…"])

      model.say(["三段", { end: "cut" }], "全文")
      await turn(id, "继续")
      // Pieces of a turn that has ended are sent with the next prompt. 三段 is missing, because this
      // is the repetition within its own turn.
      assert.deepStrictEqual(written("继续"), ["一段", "两段", "…"])
      model.say("好")
      await turn(id, "谢谢")
      // 三段 is gone for good, since its repetition succeeded and 全文 has taken its place.
      assert.deepStrictEqual(written("谢谢"), ["一段", "两段", "全文", "…"])
    })
  })
)

it.live("a small context window doesn't cause a summary at every turn", () =>
  Effect.gen(function* () {
    const { model, create, turn } = yield* start({ window: 16_000 })
    // Answers each request for which nothing is scripted. A request for a summary is known by its
    // `<conversation>` tag, here and in the tests below.
    model.otherwise = ({ body }) => (JSON.stringify(body).includes("<conversation>") ? "摘要" : "鹭".repeat(1500))
    yield* Effect.promise(async () => {
      const { id } = await create()
      // A prompt has 300 characters and an answer 1500, so ten turns bring 18,000, enough to fill
      // the window at least once.
      for (let question = 0; question < 10; question++) await turn(id, "白鹭".repeat(150))
      const summaries = model.requests.filter(({ body }) => JSON.stringify(body).includes("<conversation>"))
      // None would mean that the window was never filled, and a number near ten that each turn had
      // paid for a summary.
      assert.include([1, 2], summaries.length)
    })
  })
)

it.live("a summary request that is too long is repeated with less text, and a filtered summary is not used", () =>
  Effect.gen(function* () {
    const { model, create, messages, turn } = yield* start({ window: 8000 })
    // The prompt alone exceeds the window, so the first request already asks for a summary. It is
    // refused, its shorter repetition gets 摘要, and the prompt itself gets 好.
    model.say({ status: 400, body: { error: { message: "too long", code: "context_length_exceeded" } } }, "摘要", "好")
    yield* Effect.promise(async () => {
      const { id } = await create()
      await turn(id, "1,".repeat(20_000))
      assert.include(JSON.stringify(await messages(id)), "好")
    })
    const [refused, taken] = model.requests.map(({ body }) => JSON.stringify(body).length)
    // Cutting off a few characters isn't enough: the second request must be under 60% of the
    // first.
    assert.isBelow(taken!, refused! * 0.6)

    model.forget()
    model.say(["无法总结", { finish: "content_filter" }], "好")
    yield* Effect.promise(async () => void (await turn((await create()).id, "鹭".repeat(10_000))))
    // The provider has blocked the summary, so the next request must carry the user's own text and
    // nothing of the blocked one.
    const told = JSON.stringify(model.requests[1]?.body)
    assert.isTrue(told.includes("鹭鹭") && !told.includes("无法总结"))
  })
)

it.live("a conversation is also summarised for a model whose window only its refusal names", () =>
  Effect.gen(function* () {
    // With a window of 0 the settings give no limit. The server has to take 16384 from the text of
    // the refusal.
    const { model, create, messages, turn } = yield* start({ window: 0 })
    const message = "request (30000 tokens) exceeds the available context size (16384 tokens), try increasing it"
    // The first turn uses up 读了. The second is refused, then summarised, then answered with 好,
    // which makes the summary the third request.
    model.say("读了", { status: 400, body: { error: { message } } }, "摘要", "好")
    yield* Effect.promise(async () => {
      const { id } = await create()
      await turn(id, "heron ".repeat(20_000))
      await turn(id, "说了什么？")
      assert.include(JSON.stringify((await messages(id)).at(-1)), "好")
    })
    // In bytes, of which a token has about four.
    assert.isBelow(JSON.stringify(model.requests[2]?.body).length, 16_384 * 4)
  })
)

it.live("a model that reads the same again after each summary is stopped", () =>
  Effect.gen(function* () {
    const { model, server, create, turn } = yield* start({ window: 16_000 })
    // A line has 91 characters with its break, so the file has 45,500. The model asks for it twice
    // in one answer, which fills the window of 16,000 tokens again after each summary.
    writeFileSync(join(server.project, "长.md"), `${"heron ".repeat(15)}\n`.repeat(500))
    const read = { call: "read", with: { path: "长.md" } }
    // The model never gives a plain answer here, so the run ends only if the server stops it.
    model.otherwise = ({ body }) => (JSON.stringify(body).includes("<conversation>") ? "摘要" : ["我读。", read, read])
    const heard = yield* Effect.promise(async () => turn((await create()).id, "读"))
    assert.include(JSON.stringify(heard.at(-1)), "too long for the model three times")
    // An upper bound, not an exact number, since how many requests fall between two summaries is
    // not what is tested.
    assert.isBelow(model.requests.length, 12)
  })
)

it.live("a model whose answers fill the context again and again is stopped", () =>
  Effect.gen(function* () {
    const { model, server, create, turn } = yield* start({ window: 0 })
    writeFileSync(join(server.project, "长.md"), `${"白鹭".repeat(40)}\n`.repeat(90))
    const text = Array.from({ length: 900 }, (_, chapter) => `第${chapter}章。`).join("")
    const before = ["我先重新读取原文，再接着改写。".repeat(9), { call: "read", with: { path: "长.md" } }]
    // The same long text comes as an answer, as reasoning, and as the input of a tool call whose
    // JSON is never closed. All three fill the context, and must be counted alike.
    for (const cutOff of [text, { thinking: text }, { call: "write", with: `{"path":"一.md","content":"${text}` }]) {
      model.forget()
      model.otherwise = ({ body }) => {
        if (JSON.stringify(body).includes("<conversation>")) return "摘要"
        // If the server doesn't stop the model, this plain answer ends the turn after twenty
        // requests, so the test fails at its assertion and doesn't run on.
        if (model.requests.length > 20) return "没完没了"
        // Once the file is read, the long output breaks off with an error about the context.
        // Otherwise, as after a summary, the model wants to read again.
        const isRead = body.messages.at(-1).role === "tool"
        return isRead ? [cutOff, { error: "Context size has been exceeded." }] : before
      }
      const heard = yield* Effect.promise(async () => turn((await create()).id, "改写"))
      assert.include(JSON.stringify(heard.at(-1)), "too long for the model three times")
    }
  })
)

it.live("a model whose tool calls all fail is stopped after some steps", () =>
  Effect.gen(function* () {
    const { model, create, messages, turn } = yield* start()
    // The number of requests is part of the path, so no two calls are the same. This keeps the
    // check for repeated calls out of the test.
    model.otherwise = () => ({ call: "read", with: { path: `没有${model.requests.length}.tex` } })
    yield* Effect.promise(async () => {
      const { id } = await create()
      const heard = await turn(id, "读")
      assert.strictEqual(heard.at(-1)?.type, "session.execution.failed")
      assert.lengthOf(model.requests, 20)
      const last = (await messages(id)).at(-1)
      assert.match(JSON.stringify(last), /twenty steps in a row/)
    })
  })
)

it.live("the user is asked whether a model may go on that repeats the same call, even if it may use all tools", () =>
  Effect.gen(function* () {
    const { model, create, request, turn } = yield* start({ permission: { "*": "allow" } })
    // Three ways to repeat a call: one that works, one that fails because the file is missing, and
    // one whose input isn't valid JSON, as its inner quotes aren't escaped.
    const calls = [
      { call: "glob", with: { pattern: "*.tex" } },
      { call: "read", with: { path: "没有.tex" } },
      { call: "write", with: '{"content":"他说"好"。"}' }
    ]
    yield* Effect.promise(async () => {
      for (const call of calls) {
        model.forget()
        model.otherwise = () => call
        const { id } = await create()
        // The pattern also accepts the end of the run. A missing question then fails at the next
        // line, and the test doesn't wait for an event that won't come.
        const asked = (await turn(id, "改", /^(permission\.v2\.asked|session\.execution\.(succeeded|failed))$/)).at(-1)
        assert.deepInclude(asked?.data, { action: "doom_loop", resources: [call.call] })
        assert.lengthOf(model.requests, 6)
        await request("POST", `session/${id}/permission/${asked!.data.id}/reply`, { reply: "reject" })
        // The reply returns before the run has ended. Only when no session is active can the
        // second count prove that the refusal led to no further request.
        while (Object.keys(await request<object>("GET", "session/active")).length > 0) await setTimeout(20)
        assert.lengthOf(model.requests, 6)
      }
    })
  })
)

it.live("a model that stops after its reasoning is asked once more", () =>
  Effect.gen(function* () {
    const { model, create, messages, turn } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      // The first three answers belong to the first turn and the last two to the second. There the
      // repetition brings reasoning alone again, and the model isn't asked a third time.
      model.say(
        { call: "read", with: { path: "论文.tex" } },
        { thinking: "接着改" },
        "好了",
        { thinking: "想" },
        { thinking: "想" }
      )
      await turn(id, "改")
      const last = (await messages(id)).at(-1)
      assert.deepInclude(last?.type === "assistant" ? last.content[0] : undefined, { type: "text", text: "好了" })
      // The repeated request is the same as the one before, so the answer with nothing but
      // reasoning leaves no trace in it.
      assert.deepStrictEqual(model.requests[2]?.body.messages, model.requests[1]?.body.messages)
      await turn(id, "再改")
    })
    // Three requests in the first turn and two in the second.
    assert.lengthOf(model.requests, 5)
  })
)

it.live("a prompt that is stopped before its run has begun stays in the conversation", () =>
  Effect.gen(function* () {
    const { model, request, create, messages } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      await request("POST", `session/${id}/prompt`, { text: "白鹭" })
      // The request with the prompt returns without waiting for the model, so the interrupt can
      // come before the first call. The empty list of requests confirms that it did.
      await request("POST", `session/${id}/interrupt`)
      assert.deepInclude((await messages(id))[0], { type: "user", text: "白鹭" })
      assert.isEmpty(model.requests)
    })
  })
)

it.live("the name of an agent in a prompt doesn't send the model to the task tool, which isn't there", () =>
  Effect.gen(function* () {
    const { model, create, turn } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create()
      model.say("好")
      // `undefined` keeps the default end of a turn. The agent is also sent as a field of its own,
      // as the name in the text is just text.
      await turn(id, "让 @explore 看看", undefined, { agents: [{ name: "explore" }] })
      const request = JSON.stringify(model.requests[0]?.body)
      assert.include(request, "让 @explore 看看")
      assert.notInclude(request, "task tool")
    })
  })
)

it.live("a prompt whose model no longer exists fails at once", () =>
  Effect.gen(function* () {
    const { create, turn, messages } = yield* start()
    yield* Effect.promise(async () => {
      const { id } = await create({ model: { providerID: "scripted", id: "gone" } })
      // A planned retry would end the turn as well, so a server that tries again fails the next
      // line at once.
      const heard = await turn(id, "写", /^session\.(retry\.scheduled|execution\.failed)$/)
      assert.strictEqual(heard.at(-1)?.type, "session.execution.failed")
      const error = { type: "UnknownError", message: "Model unavailable: scripted/gone" }
      assert.deepInclude((await messages(id))?.at(-1), { error })
    })
  })
)

it.live("a prompt in a folder with invalid settings fails with the mistake, and works once that is corrected", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, messages } = yield* start()
    const file = join(server.project, "kestrune.json")
    const valid = readFileSync(file, "utf8")
    yield* Effect.promise(async () => {
      const { id } = await create()
      // The server is already running, so it must notice the changed settings at the next prompt.
      writeFileSync(file, '{"share": "never"}')
      const { type, data } = (await turn(id, "写")).at(-1)!
      assert.strictEqual(type, "session.execution.failed")
      assert.match(data.error.message, /kestrune\.json: share: Expected/)
      // The prompt stays in the conversation, followed by an answer with the same error as the
      // event.
      assert.containSubset(await messages(id), [{ type: "user", text: "写" }, { error: data.error }])

      rmSync(file)
      // A folder with the name of the settings file makes the reading itself fail, which is a
      // different path from a wrong value.
      mkdirSync(file)
      assert.match((await turn(id, "再写")).at(-1)?.data.error.message, /EISDIR/)

      rmSync(file, { recursive: true })
      writeFileSync(file, valid)
      model.say("好")
      assert.strictEqual((await turn(id, "还写")).at(-1)?.type, "session.execution.succeeded")
      // This is the first request that reaches the model. It holds the two failed prompts as well,
      // joined to the third by blank lines.
      assert.include(model.requests[0]?.body.messages.at(-1).content, "写\n\n再写\n\n还写")
    })
  })
)

it.live("rules under `permissions` apply, and the first runtime refuses to work without them", () =>
  Effect.gen(function* () {
    // The rules are a list under `permissions`, not the object under `permission` of the other
    // tests. `ConfigInfo` doesn't describe this form, hence the cast.
    const permissions = [{ action: "edit", resource: "*", effect: "deny" }]
    const { model, server, create, turn } = yield* start({ permissions } as ConfigInfo)
    yield* Effect.promise(async () => {
      const { id } = await create()
      model.say("好")
      assert.strictEqual((await turn(id, "写")).at(-1)?.type, "session.execution.succeeded")
      const tools = model.requests[0]!.body.tools.map((tool: any) => tool.function.name)
      assert.include(tools, "read")
      // A tool that is denied for all files isn't offered to the model at all.
      assert.notInclude(tools, "write")

      // `server.session()` creates a session in the first runtime. Success and refusal both become
      // text, so that both can be matched.
      const refusal = () => server.session().then(String, String)
      assert.match(await refusal(), /400.*ConfigInvalidError.*V2 permissions are not supported/)
      writeFileSync(join(server.project, "kestrune.json"), "{}")
      // With the rules gone from the settings the same call is accepted, so they were the reason
      // for the refusal.
      assert.notMatch(await refusal(), /400/)
    })
  })
)

it.live("an answer that the provider blocks doesn't count as finished", () =>
  Effect.gen(function* () {
    const { model, create, turn, messages } = yield* start()
    // Some text arrives before the block, so the answer isn't empty, and still has to end as an
    // error.
    model.say(["不", { finish: "content_filter" }])
    yield* Effect.promise(async () => {
      const { id } = await create()
      assert.strictEqual((await turn(id, "写")).at(-1)?.type, "session.execution.failed")
      assert.match(JSON.stringify((await messages(id)).at(-1)), /ContentFilterError/)
    })
  })
)

it.live("the assistant can't overwrite or delete changes that the user has made since it read the file", () =>
  Effect.gen(function* () {
    const { model, server, create, turn, messages, request } = yield* start()
    const file = join(server.project, "论文.tex")
    yield* Effect.promise(async () => {
      const { id } = await create()
      const look = { call: "read", with: { path: "论文.tex" } }
      const write = { call: "write", with: { path: "论文.tex", content: "苍鹭\n" } }
      model.say(look, "好")
      await turn(id, "读")
      writeFileSync(file, "白鹭\n她的一页\n")
      const patchText = "*** Begin Patch\n*** Delete File: 论文.tex\n*** End Patch"
      // Two ways to lose her page: writing over the file and deleting it. Each must be refused,
      // which the count of two below confirms.
      model.say(write, { call: "apply_patch", with: { patchText } }, "好")
      const heard = JSON.stringify(await turn(id, "改"))
      assert.lengthOf(heard.match(/论文\.tex was changed in the meantime/g) ?? [], 2)
      assert.strictEqual(readFileSync(file, "utf8"), "白鹭\n她的一页\n")
      // Reading the file again brings her page into the conversation, and the same write is then
      // accepted.
      model.say(look, write, "好")
      await turn(id, "再改")
      assert.strictEqual(readFileSync(file, "utf8"), "苍鹭\n")

      model.say("摘要")
      await request("POST", `session/${id}/compact`)
      while ((await messages(id))?.at(-1)?.type !== "compaction") await setTimeout(50)
      // The file hasn't changed since the last write. But the summary has replaced its text in the
      // conversation, so the model no longer knows what it would overwrite, and must read first.
      model.say({ ...write, with: { ...write.with, content: "灰鹭\n" } }, "好")
      assert.match(
        JSON.stringify(await turn(id, "重写")),
        /论文\.tex has 1 line, and line 1 is not in this conversation/
      )
    })
  })
)

it.live("the assistant may write AGENTS.md once the user has called the command for it", () =>
  Effect.gen(function* () {
    // The rule for `settings` is narrower than `*` and comes after it, so AGENTS.md is closed to
    // the model although all else is allowed.
    const { model, server, request, create, turn } = yield* start({ permission: { "*": "allow", settings: "deny" } })
    const file = join(server.project, "AGENTS.md")
    const write = (content: string) => model.say({ call: "write", with: { path: "AGENTS.md", content } }, "好")
    yield* Effect.promise(async () => {
      const { id } = await create()
      write("一")
      await turn(id, "写")
      assert.isFalse(existsSync(file))
      write("二")
      // The same write is now accepted, because the user has asked for the file with this command.
      await request("POST", `session/${id}/command`, { command: "init" })
      await until(() => existsSync(file))
      assert.strictEqual(readFileSync(file, "utf8"), "二")
    })
  })
)

it.live("a server that ends keeps what its model has said so far, and closes the database", () =>
  Effect.gen(function* () {
    // On a system without signals the process can't be asked to end in an orderly way.
    skipWithout("signals")
    const { model, server, create, turn } = yield* start()
    yield* Effect.promise(async () => {
      await create({ id: "ses_1" })
      // The answer stays open after its text, so the server is told to end while the model is
      // still speaking.
      model.say(["白鹭", { end: "silence" }])
      await turn("ses_1", "读", /text\.delta/)
      server.process().kill("SIGTERM")
      // The exit is reported in a later turn of the event loop, so this listener is in time
      // although it follows the signal.
      await once(server.process(), "exit")
      const file = join(server.data, "kestrune.db")
      // SQLite removes this file when the last connection closes properly. If it is still there,
      // the database was not closed.
      assert.isFalse(existsSync(`${file}-wal`))
      using database = new DatabaseSync(file, { readOnly: true })
      const answer = database.prepare("SELECT data FROM session_message WHERE type = 'assistant'").get()
      assert.include(answer?.["data"], "白鹭")
    })
  })
)
