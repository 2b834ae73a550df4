// What a prompt can contain, and how the server refuses invalid ones.

import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { assert, it } from "@effect/vitest"
import type { Session } from "#common/records/session.ts"
import { textOf, withServer } from "#test/server.ts"
import { failureOf, sentMessages, until, withSession } from "#test/with-session.ts"

const words = (text: string) => ({ type: "text", text })

it.live(
  "a prompt with a taken identifier or an invalid picture is refused, and nothing of it is stored",
  withSession({}, async ({ server, session, post }) => {
    const other = await server.session()
    const first = { messageID: "msg_1", noReply: true, parts: [{ ...words("mine"), id: "prt_1" }] }
    await server.request("POST", `/session/${other.id}/message`, first)
    const twin = { ...words("twice"), id: "prt_2" }
    const picture = { type: "file", mime: "image/png", url: "data:image/png;base64,AAAA", filename: "图一.png" }
    for (const [route, body, reason] of [
      ["message", { ...first, parts: [words("a")] }, "msg_1"],
      ["prompt_async", { parts: first.parts }, "prt_1"],
      ["message", { parts: [twin, twin] }, "prt_2"],
      ["shell", { messageID: "msg_1", agent: "build", command: "true" }, "msg_1"],
      ["message", { parts: [words("see"), picture] }, "图一.png"]
    ] as const) {
      assert.match(await failureOf(post(route, body)), RegExp(`: 400 .*${reason}`))
    }
    assert.isEmpty(await server.messages(session))
    assert.deepStrictEqual((await server.messages(other)).map(textOf), ["mine"])
  })
)

it.live(
  "a prompt that is sent again while its files are being read is stored once",
  withSession({ files: { "论文.md": "苍鹭" } }, async ({ server, session, post }) => {
    const url = pathToFileURL(join(server.project, "论文.md")).href
    const parts = [words("读"), { type: "file", mime: "text/plain", url, filename: "论文.md" }]
    const request = { messageID: "msg_again", noReply: true, parts }
    const [first, again] = await Promise.all([post("message", request), post("message", request)])
    assert.deepStrictEqual(again, first)
    assert.deepStrictEqual(await server.messages(session), [first])
  })
)

it.live(
  "a prompt that is sent again gets its own answer, and the model isn't asked again",
  withSession({}, async ({ model, post }) => {
    const ask = async (messageID: string) => textOf(await post("message", { messageID, parts: [words(messageID)] }))
    const release = Promise.withResolvers<void>()
    model.say([{ wait: release.promise }, "苍鹭"], "白鹭")
    const first = ask("msg_1")
    await until(() => model.requests.length > 0)
    const joined = ask("msg_1")
    release.resolve()
    assert.deepStrictEqual([await first, await joined, await ask("msg_1")], ["苍鹭", "苍鹭", "苍鹭"])
    assert.deepStrictEqual([await ask("msg_2"), await ask("msg_1")], ["白鹭", "苍鹭"])
    assert.lengthOf(model.requests, 2)
  })
)

it.live(
  "a new prompt takes its conversation out of the archive",
  withSession({}, async ({ server, session, post }) => {
    const route = `/session/${session.id}`
    await server.request("PATCH", route, { time: { archived: 1 } })
    await post("message", { noReply: true, parts: [words("还有一问")] })
    assert.notProperty((await server.request<Session>("GET", route)).time, "archived")
  })
)

it.live(
  "of a long attached text the model gets the beginning, and a file in which it can read on",
  withSession({}, async ({ model, post }) => {
    const text = Array.from({ length: 200_000 }, (_, line) => `第${line}行，苍鹭\n`).join("")
    const url = `data:text/plain;base64,${Buffer.from(text).toString("base64")}`
    model.say("ok")
    await post("message", { parts: [{ type: "file", mime: "text/plain", url, filename: "数据.txt" }] })
    assert.match(sentMessages(model), /数据\.txt.*第0行.*Go on with offset/)
    assert.isBelow(sentMessages(model).length, 100_000)
    const [, path = ""] = /saved as ([^\\]+):/.exec(sentMessages(model))!
    assert.isTrue(readFileSync(path, "utf8") === text)
  })
)

it.live(
  "a prompt with an output schema gets one structured answer, even after a summary and with all tools denied",
  withSession({ config: { permission: { "*": "deny" } } }, async ({ model, server, session, post }) => {
    const tooLong = { status: 400, body: { error: { message: "too long", code: "context_length_exceeded" } } }
    model.say("hello", tooLong, "the summary", { call: "StructuredOutput", with: { n: 3 } }, "three")
    await server.prompt(session, "hello")
    const format = { type: "json_schema", schema: { type: "object", properties: { n: { type: "number" } } } }
    const request = { messageID: "msg_count", format, parts: [words("count")] }
    assert.deepStrictEqual((await post("message", request)).info.structured, { n: 3 })
    assert.deepStrictEqual((await post("message", request)).info.structured, { n: 3 })
    const { info } = await post("message", { format, parts: [words("again")] })
    assert.strictEqual(info.error?.name, "StructuredOutputError")
  })
)

it.live(
  "a step that is stopped during a tool call still counts its tokens",
  withSession({}, async ({ model, server, session, post }) => {
    model.say([{ call: "bash", with: { command: "touch begun; sleep 60" } }, { usage: { input: 900, output: 40 } }])
    const turn = post("message", { parts: [words("go")] })
    await until(() => existsSync(join(server.project, "begun")))
    await post("abort")
    const { info } = await turn
    const { tokens } = await server.request<Session>("GET", `/session/${session.id}`)
    assert.deepStrictEqual([info.error?.name, info.tokens.input, tokens?.output], ["MessageAbortedError", 900, 40])
  })
)

it.live(
  "each switch of the experimental plan mode stores one reminder",
  withSession({ environment: { KESTRUNE_EXPERIMENTAL_PLAN_MODE: "1" } }, async ({ model, server, session, post }) => {
    const planFile = () => /create your plan at (\S+) using/.exec(sentMessages(model))![1]!
    model.say("thinking")
    await post("message", { agent: "plan", parts: [words("plan")] })
    assert.isTrue(existsSync(dirname(planFile())))
    model.say({ call: "write", with: { filePath: planFile(), content: "1. 改引言" } }, "planned", "built", "more")
    for (const agent of ["plan", "build", "build"]) await post("message", { agent, parts: [words(agent)] })

    const questions = (await server.messages(session)).filter(({ info }) => info.role === "user")
    assert.deepStrictEqual(
      questions.map(({ parts }) => parts.length),
      [2, 1, 2, 1]
    )
    assert.include(textOf(questions[2]!), `A plan file exists at ${planFile()}.`)
  })
)

it.live("later requests begin with what was sent before: after a plan, and when an MCP server connects late", () => {
  const environment = { PIDS: join(mkdtempSync(join(tmpdir(), "late-")), "pids") }
  const command = [process.execPath, fileURLToPath(new URL("stand-in/mcp-local.ts", import.meta.url)), "late"]
  return withServer({ config: { mcp: { lab: { type: "local", command, environment } } } }, async (server, model) => {
    const session = await server.session()
    const prompt = (agent: string) => {
      model.say("好。")
      return server.request("POST", `/session/${session.id}/message`, { agent, parts: [words(agent)] })
    }
    for (const agent of ["plan", "plan", "build", "build"]) await prompt(agent)
    writeFileSync(`${environment.PIDS}-go`, "")
    await server.request("GET", "/mcp")
    await prompt("build")

    const bodies = model.requests.map(({ body }) => body)
    for (const [index, { messages }] of bodies.slice(0, -1).entries())
      assert.deepStrictEqual(bodies[index + 1].messages.slice(0, messages.length), messages)
    assert.lengthOf(sentMessages(model).match(/mode has changed from plan to build/g)!, 1)
    const [{ tools: before }, { tools: after }] = bodies.slice(-2)
    assert.deepStrictEqual(after.slice(0, before.length), before)
    assert.isAbove(after.length, before.length)
  })
})
