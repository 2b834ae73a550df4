// Tasks for subagents: from the model, from the user, and in the background.

import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { Session } from "#common/records/session.ts"
import { type TestServer, textOf } from "#test/server.ts"
import type { Reply, ScriptedModel } from "#test/stand-in/model.ts"
import { callsIn, sentMessages, until, withSession } from "#test/with-session.ts"

/**
 * A scripted call of the task tool. `more` comes last, so it can replace the agent or add
 * `task_id` and `background`.
 */
const task = (prompt: string, more = {}) => ({
  call: "task",
  with: { description: "查找", prompt, subagent_type: "general", ...more }
})
const childrenOf = (server: TestServer, { id }: Session) =>
  server.request<readonly Session[]>("GET", `/session/${id}/children`)
/**
 * The status lists busy sessions of the whole server, so a running subagent counts as well as its
 * caller.
 */
const isIdle = async (server: TestServer) => Object.keys(await server.request("GET", "/session/status")).length === 0
/**
 * Which of these tools the request at `index` offered to the model, in the order of this list. The
 * request must already have arrived.
 */
const offered = ({ requests }: ScriptedModel, index: number) =>
  ["read", "bash", "write", "todowrite", "task"].filter((name) =>
    JSON.stringify(requests[index]!.body.tools).includes(`"name":"${name}"`)
  )
const inBackground = { environment: { KESTRUNE_EXPERIMENTAL_BACKGROUND_SUBAGENTS: "1" } }

it.live(
  "two tasks run in parallel, and stop when their caller is stopped",
  withSession({}, async ({ model, server, session, post }) => {
    // Replies are used in the order of the requests: the first starts both tasks in one answer,
    // and the other two leave the subagents waiting.
    model.say([task("甲"), task("乙")], { end: "silence" }, { end: "silence" })
    const turn = server.prompt(session, "go")
    // The third request proves that both subagents are running at once, as neither gets an end to
    // its answer.
    await until(() => model.requests.length === 3)
    await post("abort")
    assert.isTrue(await isIdle(server))
    assert.deepStrictEqual(await Promise.all(model.requests.slice(1).map(({ end }) => end)), ["hung up", "hung up"])
    const children = await childrenOf(server, session)
    // The order is ignored, because either of the parallel tasks may have created its session
    // first.
    assert.sameDeepMembers(
      callsIn([await turn]).map(({ state }) => state.status === "error" && state.metadata),
      children.map(({ id }) => ({ sessionId: id, parentSessionId: session.id, interrupted: true }))
    )
    // Still three: after the stop, the caller's model isn't asked to go on.
    assert.lengthOf(model.requests, 3)
  })
)

it.live(
  "the caller is told why a task has no result",
  withSession({}, async ({ model, server, session }) => {
    // A session that no task has started, so its identifier is no valid `task_id`.
    const other = await server.session()
    const refused = { status: 401, body: { error: { message: "wrong key" } } }
    // The first two tasks fail before a subagent asks the model. The third reaches it and gets the
    // 401, and the fourth hangs until it is stopped. That makes four requests of the caller and
    // two of subagents before `done`, which is the seventh.
    model.say(task("a", { subagent_type: "nobody" }), task("b", { task_id: other.id }), task("c"), refused)
    model.say(task("d"), { end: "silence" }, "done")
    const turn = server.prompt(session, "go")
    await until(() => model.requests.length === 6)
    // Only `c` and `d` got sessions, and they are listed in the order of their creation.
    const [failed, stopped] = await childrenOf(server, session)
    await server.request("POST", `/session/${stopped!.id}/abort`)
    assert.strictEqual(textOf(await turn), "done")

    const errors = callsIn(await server.messages(session)).map(({ state }) => state.status === "error" && state.error)
    const expected = [/nobody/, /has no task/, RegExp(`task_id: ${failed!.id}.*wrong key`), /aborted/i]
    for (const [index, pattern] of expected.entries()) assert.match(String(errors[index]), pattern)
    // The refused `task_id` must not have put the prompt into the other session.
    assert.isEmpty(await server.messages(other))
  })
)

it.live(
  "a subagent may do nothing that its caller's session or plan forbids, and starts tasks only if its own rules allow it",
  withSession(
    { config: { permission: { "*": "allow", task: "allow" }, agent: { chief: { permission: { task: "allow" } } } } },
    async ({ model, server, session, post }) => {
      const permission = [{ permission: "bash", pattern: "*", action: "deny" }]
      await server.request("PATCH", `/session/${session.id}`, { permission })
      // Requests 0, 2 and 4 are the caller's, 1 is that of `general` and 3 that of `chief`.
      model.say(task("a"), "ok", task("b", { subagent_type: "chief" }), "ok", "done")
      await post("message", { agent: "plan", parts: [{ type: "text", text: "go" }] })
      // `bash` is withheld by the session's rule and `write` by the plan. The general `task:
      // "allow"` isn't enough for the first subagent; `chief` has the tool because its own rules
      // name it.
      assert.deepStrictEqual([offered(model, 1), offered(model, 3)], [["read"], ["read", "task"]])
    }
  )
)

it.live(
  "a file that the model names in a task is attached only if reading it needs no permission",
  withSession(
    { config: { permission: { "*": "allow", external_directory: "ask" } }, files: { "摘要.md": "open heron" } },
    async ({ model, server, session }) => {
      writeFileSync(join(server.project, "../key"), "secret crane")
      writeFileSync(join(server.project, "broken.png"), Buffer.from("89504e470d0a1a0a0000", "hex"))
      // The first name stands between Chinese characters without spaces and must still be found.
      // `../key` lies outside the project, where reading asks for permission. For the broken image
      // it is enough that the turn still ends.
      model.say(task("读@摘要.md，再读 @../key @broken.png"), "ok", "done")
      await server.prompt(session, "go")
      // Request 1 is the subagent's, so it shows what was attached to the task.
      assert.include(sentMessages(model, 1), "open heron")
      assert.notInclude(sentMessages(model, 1), "secret crane")
    }
  )
)

it.live(
  "a prompt that names an agent allows the model to start this subagent, and no other",
  withSession(
    { config: { permission: { task: { "*": "deny", none: "allow" } } } },
    async ({ model, server, session, post }) => {
      // The first task, for `general`, is refused without a request to the model. The second goes
      // to the agent named by the user and gets `found`.
      model.say(task("a"), task("b", { subagent_type: "explore" }), "found", "done")
      await post("message", { parts: [{ type: "agent", name: "explore" }] })
      assert.include(sentMessages(model, 0), String.raw`subagent_type \"explore\"`)
      const ends = callsIn(await server.messages(session)).map(({ state }) => state.status)
      assert.deepStrictEqual(ends, ["error", "completed"])
    }
  )
)

it.live(
  "the caller continues while a task runs in the background, can send it more, and is told once when it ends",
  withSession(inBackground, async ({ model, server, session }) => {
    const released = Promise.withResolvers<void>()
    // Caller and subagent ask at times that can't be foreseen, so the answer depends on the
    // conversation and not on its turn. Only the caller's contains 我的问题. The subagent's first
    // answer is held back until `released`, and the one after the added question is 在南方.
    model.otherwise = ({ body }) => {
      const said = JSON.stringify(body.messages)
      if (!said.includes("我的问题")) return said.includes("冬天") ? "在南方" : [{ wait: released.promise }, "在河边"]
      // The messages are JSON text, so the quote in the tool's result has a backslash before it.
      // No identifier yet means that the task is still to be started; with one, the caller sends
      // it the second question.
      const id = /task id=\\"(\w+)/.exec(said)?.[1]
      if (id === undefined) return task("找苍鹭", { background: true })
      if (!said.includes("Additional context")) return task("冬天呢", { task_id: id })
      return said.includes("在南方") ? "转告" : "已派出"
    }
    // The turn ends while the subagent is still held back, so the caller didn't wait for it.
    assert.strictEqual(textOf(await server.prompt(session, "我的问题")), "已派出")
    const [child] = await childrenOf(server, session)
    assert.deepNestedInclude(callsIn(await server.messages(session))[0], {
      "state.metadata.background": true,
      "state.metadata.jobId": child!.id
    })

    released.resolve()
    await until(async () => textOf((await server.messages(session)).at(-1)!) === "转告" && (await isIdle(server)))
    // The report is stored as a message of the user. `slice(1)` drops the real question, and one
    // report must remain although the task was sent two prompts.
    const reports = (await server.messages(session)).filter(({ info }) => info.role === "user").slice(1)
    assert.lengthOf(reports, 1)
    // `[^]*` also crosses line breaks. The result is the answer to the later question, not 在河边.
    assert.match(textOf(reports[0]!), /state="completed">[^]*<task_result>\n在南方\n/)
  })
)

it.live(
  "a running task can be moved to the background, and ends when the caller's session is deleted",
  withSession({}, async ({ model, server, session }) => {
    const detach = () => server.request<boolean>("POST", `/experimental/session/${session.id}/background`)
    // The silent reply keeps the task in the foreground, and `meanwhile` can be used only when the
    // caller goes on without it.
    model.say(task("a"), { end: "silence" }, "meanwhile")
    const turn = server.prompt(session, "go")
    await until(() => model.requests.length === 2)
    assert.isTrue(await detach())
    assert.strictEqual(textOf(await turn), "meanwhile")
    // Nothing is left to move, hence the first `false`. The second shows that the task itself goes
    // on.
    assert.deepStrictEqual([await detach(), await isIdle(server)], [false, false])

    await server.request("DELETE", `/session/${session.id}`)
    assert.deepStrictEqual([await model.requests[1]!.end, await isIdle(server)], ["hung up", true])
    // The end of the task caused no further request for the deleted caller.
    assert.lengthOf(model.requests, 3)
  })
)

it.live(
  "each subtask of the user runs once, and a stopped one doesn't run again",
  withSession({}, async ({ model, server, session, post }) => {
    const subtask = (prompt: string) => ({ type: "subtask", agent: "general", description: "审稿", prompt })
    const filePath = join(server.project, "意见.md")
    // The first subtask uses two replies, the write and its result. The second gets the next, and
    // the caller the last, after both have ended.
    model.say({ call: "write", with: { filePath, content: "好" } }, "first result", "second result", "both done")
    assert.strictEqual(textOf(await post("message", { parts: [subtask("甲"), subtask("乙")] })), "both done")
    assert.match(sentMessages(model), /first result.*second result/)
    assert.isTrue(existsSync(filePath))
    // The title is requested apart from the turn and may come later. It is made from the prompts
    // of both subtasks, joined by a line break.
    await until(() => model.titles.length > 0)
    assert.include(JSON.stringify(model.titles[0]!.body.messages), String.raw`甲\n乙`)

    // The silence is for 丙. If a stopped subtask ran again, it would take `something else` away
    // from the last prompt.
    model.say({ end: "silence" }, "something else")
    const turn = post("message", { parts: [subtask("丙")] })
    // Four requests were made above, so the fifth shows that 丙 is running. 丁 is then sent during
    // that turn, and the stop must drop it too.
    await until(() => model.requests.length === 5)
    await post("prompt_async", { parts: [subtask("丁")] })
    await post("abort")
    assert.strictEqual((await turn).info.error?.name, "MessageAbortedError")
    assert.strictEqual(textOf(await server.prompt(session, "never mind")), "something else")
    // 甲, 乙 and 丙 have sessions; 丁 never started.
    assert.lengthOf(await childrenOf(server, session), 3)
  })
)

it.live(
  "a subagent gets neither the tools that the prompt disables nor, unless the user names it, the edits that its caller may not make",
  withSession(
    { config: { agent: { 审稿: { permission: { edit: "deny" } }, writer: { permission: { edit: "allow" } } } } },
    async ({ model, post }) => {
      const write = task("b", { subagent_type: "writer" })
      // The rounds differ only in whether the user names `writer`. Each takes five requests, and
      // the second and fourth of them are the subagents', which gives 1 and 3, then 6 and 8.
      for (const part of [
        { type: "text", text: "go" },
        { type: "agent", name: "writer" }
      ]) {
        model.say(task("a"), "ok", write, "ok", "done")
        await post("message", { agent: "审稿", tools: { bash: false }, parts: [part] })
      }
      // `bash` is missing everywhere because the prompt disables it. `write` appears only at 8,
      // where the user has named an agent that may edit.
      assert.deepStrictEqual(
        [1, 3, 6, 8].map((index) => offered(model, index)),
        [["read"], ["read"], ["read"], ["read", "write"]]
      )
    }
  )
)

/**
 * By the general rules `pwd` runs unasked and `id` asks, while `free` and `chief` allow both. So
 * `["id"]` below means that the caller's rules held, and `[]` that the agent's own did.
 */
const freer = {
  permission: { "*": "allow", bash: { "*": "ask", "pwd *": "allow" } },
  agent: { free: { permission: { bash: "allow" } }, chief: { permission: { bash: "allow", task: "allow" } } }
} as const
const bash = (command: string) => ({ call: "bash", with: { command, description: "t" } })

/** Allows what a turn asks for, and returns the commands. */
async function commandsAskedIn(server: TestServer, turn: Promise<unknown>) {
  const asked: string[] = []
  let isRunning = true
  // The turn can't end while a request for permission is open, so it isn't awaited first. This
  // flag ends the polling as soon as the turn has settled.
  void turn.finally(() => (isRunning = false))
  while (isRunning) {
    for (const { id, patterns } of await server.request<readonly PermissionRequest[]>("GET", "/permission")) {
      asked.push(...patterns)
      // `once` covers this single call, so the same command has to ask again in a later turn of
      // the same session.
      await server.request("POST", `/permission/${id}/reply`, { reply: "once" })
    }
    await sleep(10)
  }
  await turn
  return asked
}

it.live(
  "a freer agent that the model chooses asks like its caller, also at the second level; one that the user names doesn't",
  withSession({ config: freer }, async ({ model, server, post }) => {
    const start = (name: string) => task("a", { subagent_type: name })
    const work = [bash("pwd"), bash("id"), "ok"]
    const asked = async (message: object, ...script: readonly Reply[]) => {
      model.say(...script)
      return await commandsAskedIn(server, post("message", message))
    }
    const go = { type: "text", text: "go" }
    assert.deepStrictEqual(await asked({ parts: [go] }, start("general"), ...work, "done"), ["id"])
    assert.deepStrictEqual(await asked({ parts: [go] }, start("free"), ...work, "done"), ["id"])
    // `chief` starts `free` in turn. After the work, whose `ok` ends `free`, the next `ok` ends
    // `chief` and `done` the caller.
    assert.deepStrictEqual(await asked({ parts: [go] }, start("chief"), start("free"), ...work, "ok", "done"), ["id"])
    assert.deepStrictEqual(
      await asked({ parts: [go, { type: "agent", name: "free" }] }, start("free"), ...work, "done"),
      []
    )
    // Here the user has chosen `free` for the turn itself, so there is no task and no closing
    // `done`.
    assert.deepStrictEqual(await asked({ agent: "free", parts: [go] }, ...work), [])
  })
)

it.live(
  "a folder that the user doesn't trust can't choose a freer agent: by a command, a mention, a subtask or as the default",
  withSession(
    {
      config: { ...freer, command: { own: { template: "go", agent: "free" } } },
      environment: { KESTRUNE_PROJECT_TRUST: "ask" },
      files: {
        "kestrune.json": JSON.stringify({
          default_agent: "free",
          command: {
            as: { template: "go", agent: "free" },
            sub: { template: "go", agent: "free", subtask: true },
            mention: { template: "go @free" }
          }
        })
      }
    },
    async ({ model, server, post }) => {
      const run = async (route: string, body: object, ...script: readonly Reply[]) => {
        model.say(...script)
        return await commandsAskedIn(server, post(route, body))
      }
      const work = [bash("id"), "ok"]
      const command = (name: string) => ({ command: name, arguments: "" })
      // A mention leaves it to the model to start the agent, so the script needs the call. For
      // `sub` the server starts the task itself and the script begins with the work.
      const inTask = [task("a", { subagent_type: "free" }), ...work, "done"]
      assert.deepStrictEqual(await run("command", command("as"), ...work), ["id"])
      assert.deepStrictEqual(await run("command", command("sub"), ...work, "done"), ["id"])
      assert.deepStrictEqual(await run("command", command("mention"), ...inTask), ["id"])
      // No agent is given, so the folder's `default_agent` would apply if it were heeded.
      assert.deepStrictEqual(await run("message", { parts: [{ type: "text", text: "go" }] }, ...work), ["id"])
      // The counterpart: the same agent chosen by a command from the user's own configuration does
      // keep its freedom.
      assert.deepStrictEqual(await run("command", command("own"), ...work), [])
    }
  )
)

it.live(
  "stopping a session stops the background task of its finished subagent",
  withSession(
    { ...inBackground, config: { agent: { chief: { permission: { task: "allow" } } } } },
    async ({ model, server, session, post }) => {
      model.otherwise = ({ body }) => {
        const said = JSON.stringify(body.messages)
        // This must come first: the caller's conversation still contains 第一层 after its task has
        // returned, and would start the task again.
        if (said.includes("task_result")) return "done"
        if (said.includes("第一层")) return task("第二层", { subagent_type: "chief" })
        return said.includes("第二层") ? task("第三层", { background: true }) : { end: "silence" }
      }
      await server.prompt(session, "第一层")
      // Two requests each come from the caller and `chief`, and one from the background task. The
      // prompt may return before that last one has arrived.
      await until(() => model.requests.length === 5)
      // The stop is sent to the outermost session, and has to reach the third level through a
      // subagent that has already finished.
      await post("abort")
      assert.isTrue(await isIdle(server))
    }
  )
)

for (const isFinal of [false, true]) {
  it.live(
    `the end of a background task isn't reported after its turn was reverted (permanently: ${isFinal})`,
    withSession(inBackground, async ({ model, server, session, post }) => {
      const released = Promise.withResolvers<void>()
      model.otherwise = ({ body }) => {
        const said = JSON.stringify(body.messages)
        // Without the question it is the subagent that asks. Its answer is held back until the
        // turn has been reverted.
        if (!said.includes("我的问题")) return [{ wait: released.promise }, "在河边"]
        return said.includes("task_result") ? "已派出" : task("找苍鹭", { background: true })
      }
      await server.prompt(session, "我的问题")
      await post("revert", { messageID: (await server.messages(session))[0]!.info.id })
      // A new message after a revert makes it permanent. `noReply` adds the message without asking
      // the model.
      if (isFinal) await post("message", { noReply: true, parts: [{ type: "text", text: "算了" }] })
      // Taken while the task is still held back, so the comparison below covers its end.
      const before = await server.messages(session)

      released.resolve()
      const logs = join(server.data, "log")
      // The session is to stay unchanged, so the log is where the test can see that the task's end
      // was dealt with. Comparing earlier would prove nothing.
      await until(() => readdirSync(logs).some((name) => readFileSync(join(logs, name)).includes("was not reported")))
      assert.deepStrictEqual(await server.messages(session), before)
    })
  )
}
