/*
 * Tests plugins from the outside: each test writes plugin modules as source text, starts its own
 * server and model with them, and then checks messages, tool results or requests for what the
 * hooks changed. The model's replies are queued with `say` before the prompts that use them.
 * Because a hook leaves a visible mark in a text, the order and the number of its runs can be read
 * from the result.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { startRegistry } from "#test/stand-in/registry.ts"
import { useTools } from "#test/use-tools.ts"

/**
 * `hooks` is pasted into the source of a module, so it can refer to `input` and `options` there,
 * but not to variables of the test.
 */
const pluginOf = (hooks: string) => `export default { id: "own", server: async (input, options) => ({ ${hooks} }) }`
/**
 * `mark` is an expression, not the text itself: '"甲"' appends a literal, while "options.mark" and
 * "mark" are evaluated inside the plugin.
 */
const marking = (mark: string) => pluginOf(`"chat.message": (_, { parts }) => { parts[0].text += ${mark} }`)

it.live("runs the hooks of files and packages in order, even if other plugins fail", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const registry = yield* startRegistry
    registry.publish({ manifest: { name: "mark" }, files: { "index.js": "module.exports = '丙'" } })
    registry.publish({
      manifest: { name: "@lab/plugin", type: "module", exports: { "./server": "./server.js" } },
      files: { "server.js": marking("options.mark") }
    })
    // The first file takes 200 ms to import, so it would come after the others if the order
    // depended on loading time. The broken ones fail at different points: when parsed, when
    // started (with a stray rejection besides), and in the config hook.
    const files = {
      "甲.mjs": `await new Promise((done) => setTimeout(done, 200))\n${marking('"甲"')}`,
      "unparsable.mjs": "export default {{",
      "throwing.mjs": `export default { id: "x", server() { Promise.reject(new Error("stray")); throw new Error("no") } }`,
      "careless.mjs": pluginOf(`config() { throw new Error("slip") }`)
    }
    // Each of these six must be reported exactly once; the log is checked against this length
    // below.
    const broken = ["./missing", "./unparsable.mjs", "./throwing.mjs", "./careless.mjs", "unpublished", "user/repo"]
    const plugin = ["./甲.mjs", ...broken, ["@lab/plugin@^1", { mark: "乙" }] as const]
    const server = yield* startServer({
      model: model.url,
      files,
      config: { plugin },
      environment: registry.environment
    })

    // This plugin isn't listed in the setting. It is written after the server has started but
    // before the first session, and its import works only once the dependency in package.json has
    // been installed.
    const own = join(server.data, "../../config/kestrune")
    mkdirSync(join(own, "plugin"))
    writeFileSync(join(own, "package.json"), JSON.stringify({ dependencies: { mark: "1" } }))
    writeFileSync(join(own, "plugin/own.mjs"), `import mark from "mark"\n${marking("mark")}`)

    yield* Effect.promise(async () => {
      const session = await server.session()
      model.say("好")
      await server.prompt(session, "问")
      // The prompt "问" gets "丙" from the plugin in the configuration folder, then "甲" from the
      // file and "乙" from the options of the package.
      expect(textOf((await server.messages(session))[0]!)).toBe("问丙甲乙")
      const folder = join(server.data, "log")
      const log = () => readFileSync(join(folder, readdirSync(folder)[0]!), "utf8")
      // Polled, since the log file may be written later than the answer arrives.
      await expect.poll(() => log().match(/failed to load plugin/g)).toHaveLength(broken.length)
    })
  })
)

it.live("lets a plugin add an MCP server, see and refuse its calls, and call the server's own API", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts")]
    // The config hook adds the MCP server before any tool call. The other hooks work by changing
    // what they are given: `args.folder` must reach the tool, and the pushed part must reach the
    // result.
    const hooks = `
      config: (config) => { config.mcp = { lab: { type: "local", command: options.command, timeout: 20000 } } },
      "tool.execute.before": async ({ tool, sessionID }, { args }) => {
        if (tool === "lab_crash") throw new Error("不许")
        args.folder = (await input.client.session.get({ sessionID })).data.directory
      },
      "tool.execute.after": (_, { content }) => { content.push({ type: "text", text: "seen" }) }`
    const server = yield* startServer({
      model: model.url,
      files: { "own.mjs": pluginOf(hooks) },
      config: { plugin: [["./own.mjs", { command }]] }
    })
    yield* Effect.promise(async () => {
      // The refused call shows the hook's own message as its error. The other one returns its
      // arguments, which now contain the folder that the plugin got from the API, followed by
      // "seen".
      expect(await useTools(server, model, ["lab_crash"], ["lab_echo"])).toMatchObject([
        { error: "不许" },
        { output: `${JSON.stringify({ folder: server.project })}\n\nseen` }
      ])
      expect(await server.request("GET", "/mcp")).toEqual({ lab: { status: "connected" } })
    })
  })
)

it.live("refuses a call that a starting plugin awaits, and answers one that it doesn't await", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    // With "await" pasted in front, the plugin's start waits for the answer; without it, only the
    // later hook does. Success gives a number of sessions and failure a message, so `typeof` tells
    // which one happened.
    const start = (call: string) => `export default async ({ client }) => {
      const sessions = ${call}({}, { throwOnError: true }).then(({ data }) => data.length, ({ message }) => message)
      return { "chat.message": async (_, { parts }) => { parts[0].text += " " + typeof (await sessions) } }
    }`
    const files = { "patient.mjs": start("client.session.list"), "eager.mjs": start("await client.session.list") }
    const server = yield* startServer({ model: model.url, files, config: { plugin: ["./patient.mjs", "./eager.mjs"] } })
    yield* Effect.promise(async () => {
      const session = await server.session()
      model.say("好")
      await server.prompt(session, "问")
      // "number" comes from the patient plugin, whose call was answered, and "string" from the
      // eager one, whose call was refused.
      expect(textOf((await server.messages(session))[0]!)).toBe("问 number string")
    })
  })
)

it.live("a hook's changes of the history affect neither the stored history nor later steps", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    // Runs for every request to the model. If its change were kept, the second request would
    // contain "!!".
    const hooks = `"experimental.chat.messages.transform": (_, { messages }) => { messages[0].parts[0].text += "!" }`
    const options = { model: model.url, files: { "own.mjs": pluginOf(hooks) }, config: { plugin: ["./own.mjs"] } }
    const server = yield* startServer(options)
    yield* Effect.promise(async () => {
      // Parts of this size are cached.
      const text = "a".repeat(100_000)
      const session = await server.session()
      model.say("一", "二")
      await server.prompt(session, text)
      await server.prompt(session, "再")
      // Takes nine letters and the marks after them from each request, then cuts off the letters.
      // Two single marks show that both requests started from the unchanged text.
      expect(model.requests.map(({ body }) => /a{9}!+/.exec(JSON.stringify(body))?.[0].slice(9))).toEqual(["!", "!"])
      // Compared outside `expect`, so a failure doesn't print 100,000 letters.
      expect(textOf((await server.messages(session))[0]!) === text).toBe(true)
    })
  })
)

it.live("a message can be reverted and restored although a plugin's hook fails", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const hooks = `"session.revert"() { throw new Error("slip") }`
    const options = { model: model.url, files: { "own.mjs": pluginOf(hooks) }, config: { plugin: ["./own.mjs"] } }
    const server = yield* startServer(options)
    yield* Effect.promise(async () => {
      const session = await server.session()
      model.say("好")
      await server.prompt(session, "问")
      const messageID = (await server.messages(session))[0]!.info.id
      const move = (action: string) => server.request("POST", `/session/${session.id}/${action}`, { messageID })
      // The revert is stored although the hook throws, and the second call must remove it again.
      expect(await move("revert")).toMatchObject({ revert: { messageID } })
      expect(await move("unrevert")).not.toHaveProperty("revert")
    })
  })
)
