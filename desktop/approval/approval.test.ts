// Tests smart approval with the real agent server. The agent's model and the reviewing gateway are scripted.

import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect, vi } from "vitest"
import * as z from "zod/mini"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import { createNativeApproval } from "#desktop/approval/approval.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { projectOf } from "#desktop/cloud/latex/project.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { startProductTools } from "#test/product-tools.ts"
import { sh } from "#test/repository.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startServer, type TestServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/**
 * The body of a review request as far as the tests need it. `judge` reads the evidence from the
 * second message, so each content has to be plain text.
 */
const Asked = z.object({ messages: z.array(z.object({ role: z.string(), content: z.string() })) })

/**
 * Ties the cloud to the scope of the test, so that it is disposed of when the test ends, even
 * after a failed expectation.
 */
const startCloud = Effect.acquireRelease(
  Effect.promise(() => openCloud()),
  (cloud) => Effect.promise(() => cloud[Symbol.asyncDispose]())
)

/**
 * Each approval gets its own empty set of claims, so a request or image claimed in one test can't
 * block another test.
 */
function approvalBeside(server: TestServer, client: QuorvelClient) {
  const connection = async () => ({ url: server.address("/").origin, username: "kestrune", password: "" })
  const readPage = async () => undefined
  return createNativeApproval({ client, connection, readPage, identity: client.status, claims: new Set() })
}

/**
 * Prepares everything for one test. The order matters: the client needs the cloud, the server
 * needs the model's URL, and the approval needs both the server and the signed-in client.
 */
const startWith = Effect.fnUntraced(function* (config: ConfigInfo = {}) {
  const cloud = yield* startCloud
  const gateway = cloud.gatewayEnv.QUORVEL_MODEL_GATEWAY_URL
  const client = yield* Effect.promise(() => signedInClient(cloud, { gateway }))
  const model = yield* startModel
  // Every tool asks by default. `config` is spread last, so a `permission` in it would replace
  // this rule as a whole and not be merged with it.
  const server = yield* startServer({ model: model.url, config: { permission: { "*": "ask" }, ...config } })
  const session = yield* Effect.promise(() => server.session())
  // A request that is left to the user would keep the turn running.
  yield* Effect.addFinalizer(() => Effect.promise(() => server.request("POST", `/session/${session.id}/abort`)))
  const approval = approvalBeside(server, client)
  const place = [session.id, server.project] as const
  const pending = () => server.request<PermissionRequest[]>("GET", "/permission")
  // Waits until exactly `count` requests are pending. With more than that it keeps polling too,
  // until the timeout rejects.
  async function waiting(count: number) {
    const isComplete = async () => {
      const found = await pending()
      // `waitUntil` resolves with the first truthy value, so returning the list itself hands the
      // requests to the caller. An empty list is truthy as well, so a count of 0 would also work.
      return found.length === count && found
    }
    return vi.waitUntil(isComplete, { timeout: 60_000, interval: 50 })
  }

  return {
    server,
    session,
    approval,
    place,
    pending,
    // What the gateway has received so far. Tests count these entries to prove how many requests
    // were really sent to the model.
    judged: () => cloud.seen("POST", "/gateway/chat/completions"),
    /** Lets the gateway decide by the evidence that it receives. */
    judge: (verdict: (evidence: any) => unknown) =>
      cloud.answer("POST", "/gateway/chat/completions", async ({ json }) => {
        const { messages } = await json(Asked)
        const evidence = JSON.parse(messages[1]!.content)
        // The default is an approval of the request in question, and the verdict's fields are laid
        // over it. So `{}` or no result approves, and `{ decision: "deny", reason }` changes two
        // fields but keeps the right request ID.
        const answer = { decision: "approve_once", reason: "ok", requestID: evidence.requestID }
        return {
          choices: [{ message: { content: JSON.stringify({ ...answer, ...Object(await verdict(evidence)) }) } }]
        }
      }),
    model,
    waiting,
    /**
     * Lets the agent make these calls at the same time. Returns its requests when all have arrived, and the end of the
     * turn.
     */
    async work(...calls: [tool: string, input: object][]) {
      // All calls form one element of the script, so they belong to one step of the model. The
      // text after them ends the turn.
      model.say(
        calls.map(([call, input]) => ({ call, with: input })),
        "好。"
      )
      // The turn isn't awaited, because it can't end while its requests are open. It is returned
      // inside an object, as an async function that returned the bare promise would wait for it.
      const turn = server.prompt(session, "整理笔记。")
      return { requests: await waiting(calls.length), turn }
    }
  }
})
/**
 * An effect only describes the work, so every test that uses `start` runs it anew and gets its own
 * cloud, server and session.
 */
const start = startWith()

// `it.live` uses the real clock instead of Effect's test clock. The first half covers an approval,
// the second a verdict that names the wrong request.
it.live("a harmless command runs after one review by the model, and a verdict on another request doesn't count", () =>
  Effect.flatMap(start, ({ server, approval, place, judge, judged, pending, work }) =>
    Effect.promise(async () => {
      writeFileSync(join(server.project, "notes.txt"), "绿地")
      judge(() => ({}))
      expect(await approval.setMode(...place, true)).toEqual({ enabled: true, records: [] })
      const { requests, turn } = await work(["bash", { command: "cat notes.txt" }])
      // True means that the request needs nothing more from the user. Only then can the turn
      // awaited next come to its end.
      expect(await approval.review(...place, requests[0]!.id)).toBe(true)
      await turn
      // The list has exactly one element, which proves that the command was reviewed once.
      expect(judged().map(({ body }) => body)).toEqual([
        expect.objectContaining({ model: "lite", temperature: 0, max_tokens: 384 })
      ])

      // The verdict still says `approve_once`, but for another ID. It must not count for the
      // request at hand, which therefore stays pending and is recorded as `ask_user`.
      judge(() => ({ requestID: "per_other" }))
      const next = await work(["bash", { command: "cat notes.txt" }])
      await approval.review(...place, next.requests[0]!.id)
      expect(await pending()).toHaveLength(1)
      // The records of a session add up over its turns in order, so the first one is still that of
      // the earlier command.
      expect((await approval.state(...place)).records).toEqual([
        { requestID: requests[0]!.id, decision: "approve_once", reason: "ok", applied: true },
        expect.objectContaining({ decision: "ask_user", applied: false, reason: expect.stringContaining("未完成") })
      ])
    })
  )
)

it.live("routine work on a paper needs no click, whatever the user's settings are", () =>
  Effect.flatMap(
    startWith({ mcp: { lab: { type: "local", command: ["lab", "file://data"], enabled: false } } }),
    ({ server, approval, place, judge, pending, work }) =>
      Effect.promise(async () => {
        // These names go into a shell command as they are. The one with a space needs quotes; the
        // full-width brackets and title marks have no meaning to the shell.
        const names = "main.tex 章节/引言.tex '第二章 讨论.md' 《绿地》（修订）.md"
        // `tee` writes the same line to all four files. The last `echo` changes main.tex after the
        // commit, so that `git diff` has something to show.
        sh(
          server.project,
          `git init -q; mkdir 章节; echo 绿地 | tee ${names}; git add .; git commit -qm 一; echo >> main.tex`
        )
        const path = (name: string) => join(server.project, name)
        judge(() => ({}))
        await approval.setMode(...place, true)
        // Ten calls in one step: two reads, six commands, an edit and a new file. `work` therefore
        // returns once ten requests are pending.
        const { requests, turn } = await work(
          ["read", { filePath: server.project }],
          ["read", { filePath: path("第二章 讨论.md") }],
          ...[
            "git status",
            "git diff",
            "git log --oneline -5",
            "ls 章节",
            "cat 《绿地》（修订）.md",
            "wc -m main.tex"
          ].map((command): [string, object] => ["bash", { command }]),
          // Calls after an edit would wait for it.
          ["edit", { filePath: path("章节/引言.tex"), oldString: "绿地", newString: "城市绿地" }],
          ["write", { filePath: path("章节/结论.tex"), content: "绿地" }]
        )
        const review = ({ id }: PermissionRequest) => approval.review(...place, id)
        await Promise.all(requests.map(review))
        // An edit also asks to read the file.
        let isOver = false
        // Set when the turn ends, whether it succeeds or fails, so that the polling below knows
        // when to stop.
        void turn.finally(() => (isOver = true))
        // Requests that appear only after the first reviews are reviewed here until the turn is
        // over. Each must be approved; a failed expectation ends the waiting at once.
        await vi.waitUntil(async () => {
          for (const request of await pending()) expect(await review(request)).toBe(true)
          return isOver
        }, 30_000)
        // `echo` wrote the word with a line break, and the edit replaces only the word, so the
        // line break remains.
        expect(readFileSync(path("章节/引言.tex"), "utf8")).toBe("城市绿地\n")
      })
  )
)

// The settings name files that steer the agent: instructions, a plugin and a server's script. The
// encoded plugin URL stands for 插件.ts. Writing to files with these names must be left to the user,
// even where folder or letter case differ, as with style.md and `$HOME/Style.md`.
it.live("requests that are not plainly harmless are left to the user, and are not sent to a model", () =>
  Effect.flatMap(
    startWith({
      instructions: ["./规则.md", "$HOME/Style.md"],
      plugin: ["file:///%E6%8F%92%E4%BB%B6.ts"],
      mcp: { lab: { type: "local", command: ["python3", "tools/lab.py"], enabled: false } }
    }),
    ({ server, approval, place, judge, judged, pending, work }) =>
      Effect.promise(async () => {
        // Both links lead out of the project: sub/notes.txt to a system file and new.txt to a
        // temporary one. An innocent name thus reads or writes something else. key.pem contains
        // BEGIN, so that a search for this word would print it.
        sh(
          server.project,
          `git init -q; mkdir sub; echo BEGIN > key.pem; echo a > notes.txt; ln -s /etc/passwd sub/notes.txt
        ln -s /tmp/elsewhere.txt new.txt; git add .; git commit -qm 一`
        )
        const filePath = join(server.project, "notes.txt")
        judge(() => ({}))
        await approval.setMode(...place, true)
        // Each call looks close to a harmless one. `-U0` and `-p` make git print patches, which
        // here include key.pem; the `workdir` turns notes.txt into the link; and the wildcard
        // reaches the key. The turn isn't awaited, since nobody answers these requests; the
        // finalizer aborts it.
        const { requests } = await work(
          ["bash", { command: "git log -U0" }],
          ["bash", { command: "git show --stat -p HEAD" }],
          ["bash", { command: "rg BEGIN" }],
          ["bash", { command: "cat notes.txt; ls" }],
          ["bash", { command: "cat notes.txt", workdir: "sub" }],
          ["bash", { command: "cat notes.txt *.pem" }],
          ["read", { filePath: join(server.project, "key.pem") }],
          ["grep", { pattern: "BEGIN" }],
          ["edit", { filePath, oldString: "a", newString: '{"password": "hunter2"}' }],
          ["write", { filePath: join(server.project, "AGENTS.md"), content: "x" }],
          ["write", { filePath: join(server.project, "new.txt"), content: "x" }],
          ["write", { filePath: join(server.project, "规则.md"), content: "x" }],
          ["write", { filePath: join(server.project, "style.md"), content: "x" }],
          ["write", { filePath: join(server.project, "插件.ts"), content: "x" }],
          ["write", { filePath: join(server.project, "tools/lab.py"), content: "x" }]
        )
        await Promise.all(requests.map(({ id }) => approval.review(...place, id)))
        expect(await pending()).toHaveLength(requests.length)
        // An empty list proves that no evidence was sent to the gateway, not merely that the
        // verdict was negative.
        expect(judged()).toEqual([])
        const { records } = await approval.state(...place)
        expect(records.map(({ decision, applied }) => [decision, applied])).toEqual(
          requests.map(() => ["ask_user", false])
        )
      })
  )
)

// The order is made visible by holding back one verdict: while 乙.md is undecided, the denial of
// 甲.md has to wait.
it.live("among simultaneous requests, approvals are sent first and a denial last, and none is sent twice", () =>
  Effect.flatMap(start, ({ server, session, approval, place, judge, judged, pending, work }) =>
    Effect.promise(async () => {
      const files = ["甲.md", "乙.md", "丙.md"].map((name) => join(server.project, name))
      const { requests, turn } = await work(
        ...files.map((filePath): [string, object] => ["write", { filePath, content: "绿地" }])
      )
      // Keeps the approval of 乙.md back until the test has seen what happens meanwhile.
      const isSlowAnswered = Promise.withResolvers<void>()
      // 甲.md is denied and 丙.md approved straight away, while 乙.md is approved only after the
      // promise resolves.
      judge(async ({ resources: [name] }) => {
        if (name === "甲.md") return { decision: "deny", reason: "与笔记无关" }
        if (name === "乙.md") await isSlowAnswered.promise
        return {}
      })

      // The page may send the requests one by one, and does so immediately after the user's click.
      const on = approval.setMode(...place, true)
      // Only the denied request is passed to `review`. The other two are never named, so switching
      // the mode on has to take up requests that are already pending.
      const denied = requests.find(({ patterns }) => patterns[0] === "甲.md")!.id
      // The same request is reviewed twice at once. Both calls must succeed, yet the gateway may
      // see it only once.
      const reviews = [denied, denied].map((id) => approval.review(...place, id))
      // A request that is no longer pending counts as settled, so the answer is true and not an
      // error.
      expect(await approval.review(...place, "per_gone")).toBe(true)
      // Three requests become two when 丙.md is approved. 甲.md must still be among them, although
      // its denial doesn't depend on the slow verdict.
      await vi.waitUntil(async () => (await pending()).length === 2, { timeout: 60_000 })
      isSlowAnswered.resolve()
      expect(await Promise.all([...reviews, on.then(({ enabled }) => enabled)])).not.toContain(false)
      await turn
      // Three files give three reviews. The repeated request and the unknown one add none.
      expect(judged()).toHaveLength(3)
      expect(files.map((path) => existsSync(path))).toEqual([false, true, true])
      // The reason of a denial reaches the agent as feedback, so that it can go on differently.
      expect(JSON.stringify(await server.messages(session))).toContain("feedback: 与笔记无关")
    })
  )
)

// Each of the three files stands for one kind of change that happens while the gateway is
// deciding.
it.live("a verdict is dropped if the file, the user's answer or the switch has changed meanwhile", () =>
  Effect.flatMap(start, ({ server, approval, place, judge, pending, work }) =>
    Effect.promise(async () => {
      const [changed, answered, late] = ["甲.md", "乙.md", "丙.md"].map((name) => join(server.project, name))
      const { requests } = await work(
        ...[changed, answered, late].map((filePath): [string, object] => ["write", { filePath, content: "绿地" }])
      )
      const isOff = Promise.withResolvers<void>()
      // The change is made inside the gateway's answer, so it falls surely between reading the
      // evidence and applying the verdict. Nothing is returned, which `judge` turns into an
      // approval; only the change can stop it.
      judge(async ({ requestID, resources: [name] }) => {
        if (name === "甲.md") writeFileSync(changed!, "她的笔记")
        if (name === "乙.md") await server.request("POST", `/permission/${requestID}/reply`, { reply: "once" })
        if (name === "丙.md") await isOff.promise
      })
      await approval.setMode(...place, true)
      const of = (name: string) => requests.find(({ patterns }) => patterns[0] === name)!.id
      // Started first and not awaited, so that this review is still running when the mode is
      // switched off.
      const held = approval.review(...place, of("丙.md"))
      await Promise.all([of("甲.md"), of("乙.md")].map((id) => approval.review(...place, id)))
      // The mode goes off before the held verdict is released. In the other order, the approval
      // could be applied in time.
      const { records } = await approval.setMode(...place, false)
      isOff.resolve()
      expect(await held).toBe(false)
      // Only 甲.md leaves a record. 乙.md was answered by the user, and the verdict on 丙.md came
      // after the switch.
      expect(records.map(({ requestID, reason }) => [requestID, reason])).toEqual([
        [of("甲.md"), "审阅期间内容已变化，请手动确认"]
      ])
      // Sorting goes by character code, which puts 丙 before 甲. Both requests are still there for
      // the user.
      expect((await pending()).map(({ patterns }) => patterns[0]).sort()).toEqual(["丙.md", "甲.md"])
      // With the mode off, `review` returns false and leaves the request alone.
      expect(await approval.review(...place, of("丙.md"))).toBe(false)
    })
  )
)

it.live(
  "without a gateway, proposed edits of a paper are accepted immediately, and everything else is left to the user",
  () =>
    Effect.gen(function* () {
      const cloud = yield* startCloud
      // No gateway is passed here, so `review` can't ask a model, and only the automatic rules can
      // approve.
      const client = yield* Effect.promise(() => signedInClient(cloud))
      // The product tools get the same directory that the approval passes on when it grants a
      // LaTeX edit, so both sides work on the same grants.
      const environment = { ...cloud.env, QUORVEL_AUTH_DIR: client.config.directory }
      const { server, session, call } = yield* startProductTools(environment, {
        "*": "ask",
        quorvel_write: { "latex:native-propose": "allow" }
      })
      const approval = approvalBeside(server, client)
      yield* Effect.promise(async () => {
        const { id: project_id } = projectOf(
          await client.ecosystem("latex.create", { title: "论文", engine: "xelatex" })
        )
        cloud.answer("POST", "/latex/projects/{id}/compile", () => ({ job_id: "j1" }))
        const place = [session.id, server.project] as const
        // Plays the window and then the user: it reviews the single pending request and, if that
        // leaves it open, rejects it. The message 不行 in a result therefore shows that the approval
        // didn't accept the call.
        const reviewed = async () => {
          const list = () => server.request<PermissionRequest[]>("GET", "/permission")
          const [request] = await vi.waitUntil(async () => (await list()).length === 1 && list(), { timeout: 60_000 })
          await approval.review(...place, request!.id)
          const isLeft = (await list()).length > 0
          const refusal = { reply: "reject", message: "不行" }
          if (isLeft) await server.request("POST", `/permission/${request!.id}/reply`, refusal)
        }
        // The version must be the current one. The first edit expects 1 and is applied, so the
        // second expects 2.
        const propose = (text: string, expected_version: number) => ({
          project_id,
          operations: [
            { operation: "insert_latex_text", arguments: { path: "main.tex", expected_version, after_line: 1, text } }
          ]
        })
        const read = { name: "latex.read", parameters: { project_id, path: "main.tex" } }

        await approval.setMode(...place, true)
        expect(await call("latex_edit", propose("% 一\n", 1), reviewed)).toMatchObject({
          applied: true,
          pending: false
        })
        // The project exists but isn't selected in this session, so reading it is left to the
        // user. After the selection below, the same call is accepted.
        expect(await call("action", read, reviewed)).toContain("不行")
        await client.latexSelection(session.id, { projectID: project_id, path: "main.tex" })
        expect(await call("action", read, reviewed)).toMatchObject({ content: expect.stringContaining("% 一") })
        await approval.setMode(...place, false)
        // With the mode off, the edit remains a proposal and isn't applied.
        expect(await call("latex_edit", propose("% 二\n", 2))).toMatchObject({ applied: false, pending: true })
        // One record each for the edit, the refused read and the accepted read. The last edit adds
        // none, as the mode was off.
        expect((await approval.state(...place)).records.map(({ applied }) => applied)).toEqual([true, false, true])
      })
    })
)

it.live("the agent may click what it has seen in an application, as long as it has not changed", () =>
  Effect.gen(function* () {
    const folder = scratchFolder()
    const program = join(folder, "program")
    const file = join(folder, "interface")
    // The script below runs outside the module system, so it needs the real path behind the
    // `#test` alias.
    const source = createRequire(import.meta.url).resolve("#test/stand-in/computer-use.ts")
    writeFileSync(program, `#!/bin/sh\nINTERFACE=${file} exec ${process.execPath} ${source} "$@"\n`, { mode: 0o755 })
    const show = (button: string) =>
      writeFileSync(file, `App=Pages\nWindow: 论文\n[1] button 目录\n[2] button ${button}`)
    // `bundledComputerUsePath` compares the configured command with this variable, so it must name
    // the same program as `entry`.
    vi.stubEnv("QUORVEL_COMPUTER_USE_PATH", program)
    yield* Effect.addFinalizer(() => Effect.sync(() => vi.unstubAllEnvs()))
    const entry = { type: "local", command: [program, "mcp"] } as const
    const { server, session, approval, place, judge, model, waiting } = yield* startWith({
      mcp: { "open-computer-use": entry }
    })

    yield* Effect.promise(async () => {
      judge(() => ({}))
      show("发送")
      await approval.setMode(...place, true)
      const app = "Pages"
      // The first two steps are approved. Then follow a button that sends something, a click by
      // coordinates without an element, typed text, and a click on a known button after the window
      // has changed from 论文 to 邮件.
      const steps: [string, object, (() => void)?][] = [
        ["get_app_state", { app }],
        ["click", { app, element_index: "1" }],
        ["click", { app, element_index: "2" }],
        ["click", { app, x: 1, y: 1 }],
        ["type_text", { app, text: "a" }],
        ["click", { app, element_index: "1" }, () => writeFileSync(file, "App=Pages\nWindow: 邮件\n[1] button 目录")]
      ]
      // Each call is a separate element here, unlike in `work`, so the requests come one after
      // another.
      model.say(...steps.map(([name, input]) => ({ call: `open-computer-use_${name}`, with: input })), "好。")
      const turn = server.prompt(session, "更新目录。")
      for (const [, , change] of steps) {
        const [request] = await waiting(1)
        // The change happens after the agent's call and before the review, so what the agent saw
        // no longer matches the window.
        change?.()
        await approval.review(...place, request!.id)
        const reply = { reply: "reject", message: "不行" }
        // With one request at a time, the last record belongs to this one. A request that wasn't
        // approved is rejected, or the next step would never come.
        if ((await approval.state(...place)).records.at(-1)?.applied !== true)
          await server.request("POST", `/permission/${request!.id}/reply`, reply)
      }
      await turn
      expect((await approval.state(...place)).records.map(({ applied }) => applied)).toEqual([
        true,
        true,
        false,
        false,
        false,
        false
      ])
      expect(readFileSync(`${file}.clicks`, "utf8")).toBe("1\n")
    })
  })
)
