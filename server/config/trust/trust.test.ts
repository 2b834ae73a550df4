import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { afterEach, beforeEach, vi } from "vitest"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Agent, AgentGenerator } from "#server/config/agent/agent.ts"
import { Config } from "#server/config/config.ts"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { Database } from "#server/runtime/database/database.ts"
import { Path } from "#server/runtime/global.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { projectIn } from "#test/instance.ts"
import { createLink } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

beforeEach(() => void vi.stubEnv("KESTRUNE_PROJECT_TRUST", "ask"))
afterEach(() => void vi.unstubAllEnvs())

const providedFrom = (database: string) =>
  Effect.provide(
    LayerNode.compile(LayerNode.group([Agent.node, Config.node, Skill.node, Trust.node]), [
      [AgentGenerator.node, Layer.mock(AgentGenerator, {})],
      [Database.node, Database.at(database)]
    ])
  )
const provided = providedFrom(":memory:")

/** Opens a new instance of a folder and runs an operation in it. */
const within = <A, E, R>(directory: string, operation: Effect.Effect<A, E, R>, worktree = "/") =>
  Effect.scopedWith((scope) =>
    Effect.provideService(operation, InstanceRef, { directory, worktree, project: projectIn(worktree), scope })
  )
const heldIn = (directory: string, worktree?: string) =>
  within(
    directory,
    Config.use((config) => Effect.map(config.trust(), ({ held }) => held.map(({ detail }) => detail))),
    worktree
  )
const agreeIn = (directory: string) =>
  within(
    directory,
    Config.use((config) => Effect.flatMap(config.trust(), ({ fingerprint }) => config.agree(fingerprint)))
  )
const update = (directory: string, change: ConfigInfo) =>
  within(
    directory,
    Config.use((config) => config.update(change))
  )
const server = (name: string) => ({ type: "local" as const, command: [name] })
const settings = (mcp: object) => JSON.stringify({ mcp })

it.live("trusts settings that the user writes through the server, but not the others of the file", () =>
  Effect.gen(function* () {
    const own = folderWith({})
    for (const change of [server("mine"), { enabled: false }, { ...server("mine"), timeout: 9000 }]) {
      yield* update(own, { mcp: { mine: change } })
      assert.deepStrictEqual(yield* heldIn(own), [])
    }

    const received = folderWith({ "config.json": settings({ theirs: { ...server("theirs"), enabled: false } }) })
    yield* update(received, { username: "安", mcp: { theirs: { enabled: true } } })
    assert.deepStrictEqual(yield* heldIn(received), ["theirs"])
    const { mcp, username } = yield* within(
      received,
      Config.use((config) => config.get())
    )
    assert.deepStrictEqual({ mcp, username }, { mcp: {}, username: "安" })
  }).pipe(provided)
)

it.live("an agreement applies only settings that the user was shown, or that applied before", () => {
  const directory = folderWith({
    "kestrune.json": JSON.stringify({ share: "auto", watcher: { ignore: ["数据"] }, autoupdate: true })
  })
  const database = join(folderWith(), "test.db")
  const location = Layer.succeed(Location, { directory, project: { id: "p", directory } })
  const second = LayerNode.compile(ConfigV2.node, [
    [Database.node, Database.at(database)],
    [Location.node, location]
  ])
  const inBoth = Effect.gen(function* () {
    const first = yield* within(
      directory,
      Config.use((config) => config.get())
    )
    const entries = yield* Effect.provide(
      ConfigV2.use((config) => config.entries()),
      Layer.fresh(second)
    )
    const names = ["share", "watcher", "autoupdate"] as const
    return [first, settingsOf(entries).at(-1) ?? {}].map((info) => names.filter((name) => name in info))
  })
  return Effect.gen(function* () {
    assert.deepStrictEqual(yield* inBoth, [["watcher"], ["watcher"]])
    assert.deepStrictEqual(yield* heldIn(directory), ["auto"])
    yield* agreeIn(directory)
    assert.deepStrictEqual(yield* inBoth, [
      ["share", "watcher"],
      ["share", "watcher"]
    ])
  }).pipe(providedFrom(database))
})

it.live("asks again if a plugin or a file that it imports has changed", () =>
  Effect.gen(function* () {
    const folder = folderWith({ ".kestrune/plugins/a.js": 'import "../lib/b.js"', ".kestrune/lib/b.js": "1" })
    yield* agreeIn(folder)
    assert.deepStrictEqual(yield* heldIn(folder), [])
    const { isTrusted } = yield* Trust
    assert.isTrue(yield* isTrusted(folder))
    writeFileSync(join(folder, ".kestrune/lib/b.js"), "2")
    assert.deepStrictEqual(yield* heldIn(folder), [join(folder, ".kestrune/plugins/a.js")])
    assert.isFalse(yield* isTrusted(folder))
    yield* agreeIn(folder)
    assert.deepStrictEqual(yield* heldIn(folder), [])
    assert.isTrue(yield* isTrusted(folder))
  }).pipe(provided)
)

it.live.each<[command: string, program: string]>([
  ["python3 -m 工具.server", "工具/deep/part.py"],
  ["python3 -m server", "server.py"],
  ["make serve", "Makefile"],
  ["npx -y tool@1", "node_modules/tool/lib.js"],
  ["sh run.sh", "steps/first.sh"]
])("asks again before %s runs a changed %s, but not if only data has changed", ([command, program]) =>
  Effect.gen(function* () {
    const folder = folderWith({
      "kestrune.json": JSON.stringify({ mcp: { a: { type: "local", command: command.split(" ") } } }),
      "工具/__init__.py": "",
      "node_modules/tool/package.json": '{"bin": {"tool": "cli.js"}}',
      "node_modules/tool/cli.js": 'require("./lib.js")',
      "run.sh": "#!/bin/sh\n./steps/first.sh < data.csv",
      "data.csv": "1",
      [program]: "1"
    })
    yield* agreeIn(folder)
    writeFileSync(join(folder, "data.csv"), "2")
    assert.deepStrictEqual(yield* heldIn(folder), [])
    writeFileSync(join(folder, program), "2")
    assert.deepStrictEqual(yield* heldIn(folder), [command])
  }).pipe(provided)
)

it.live("asks again if the script that serves as the shell has changed", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "kestrune.json": '{"shell": "./sh.sh"}', "sh.sh": "1" })
    yield* agreeIn(folder)
    assert.deepStrictEqual(yield* heldIn(folder), [])
    writeFileSync(join(folder, "sh.sh"), "2")
    assert.deepStrictEqual(yield* heldIn(folder), ["./sh.sh"])
  }).pipe(provided)
)

it.live("asks again if a file that a setting inserts has changed", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "kestrune.json": '{"shell": "{file:shell.txt}"}', "shell.txt": "sh" })
    const held = ["{file:shell.txt}", "{file:shell.txt}"]
    assert.deepStrictEqual(yield* heldIn(folder), held)
    yield* agreeIn(folder)
    assert.deepStrictEqual(yield* heldIn(folder), [])
    writeFileSync(join(folder, "shell.txt"), "./other")
    assert.deepStrictEqual(yield* heldIn(folder), held)
  }).pipe(provided)
)

it.live("an agreement also covers subfolders, and worktrees that the server creates", () =>
  Effect.gen(function* () {
    const plugin = ".kestrune/plugins/a.js"
    const folder = folderWith({ [plugin]: "", [`鸟/${plugin}`]: "" })
    const checkout = folderWith({ [plugin]: "" })
    const { inherit, isTrusted } = yield* Trust
    yield* inherit({ from: folder, to: checkout })
    for (const place of [folder, join(folder, "鸟"), checkout]) {
      assert.isNotEmpty(yield* heldIn(place))
      assert.isFalse(yield* isTrusted(place))
    }
    yield* agreeIn(folder)
    yield* inherit({ from: folder, to: checkout })
    for (const place of [folder, join(folder, "鸟"), checkout]) {
      assert.deepStrictEqual(yield* heldIn(place), [])
      assert.isTrue(yield* isTrusted(place))
    }
  }).pipe(provided)
)

it.live("the user's own tools may run only programs with an agreement, also in subfolders and worktrees", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "章/a.tex": "" })
    const checkout = folderWith({})
    const stranger = folderWith({})
    const found = (name: string) => new Map([[name, join(folder, name)]])
    const tools = Config.use(({ mayRun }) =>
      Effect.all([mayRun("lsp", found("texlab")), mayRun("lsp", found("eslint")), mayRun("formatter", found("pint"))])
    )
    const server = providedFrom(join(folderWith({}), "database"))
    yield* within(
      folder,
      Config.use((config) =>
        Effect.gen(function* () {
          assert.isFalse(yield* config.mayRun("lsp", found("texlab")))
          const { held, fingerprint } = yield* config.trust()
          assert.deepStrictEqual(held, [{ kind: "lsp", detail: "texlab", source: join(folder, "texlab") }])
          yield* config.agree(fingerprint)
          yield* Trust.use((trust) => trust.inherit({ from: folder, to: checkout }))
        })
      )
    ).pipe(server)

    // The server may have been restarted before the worktree is opened.
    yield* Effect.gen(function* () {
      for (const place of [folder, join(folder, "章"), checkout]) {
        assert.deepStrictEqual(yield* within(place, tools), [true, false, false])
      }
      assert.deepStrictEqual(yield* within(stranger, tools), [false, false, false])
    }).pipe(server)
  })
)

it.live("without a repository, ignores settings of parent folders", () =>
  Effect.gen(function* () {
    const above = folderWith({
      "kestrune.json": settings({ a: server("a") }),
      ".kestrune/agents/b.md": "b",
      "论文/a.md": ""
    })
    const config = yield* within(
      join(above, "论文"),
      Config.use((config) => config.get())
    )
    assert.deepStrictEqual([config.mcp, config.agent], [undefined, undefined])
    assert.deepStrictEqual(yield* heldIn(join(above, "论文"), above), ["a"])
  }).pipe(provided)
)

it.live("doesn't send linked files of an untrusted folder to the model", () =>
  Effect.gen(function* () {
    const elsewhere = folderWith({ key: "secret" })
    const folder = folderWith({ "kestrune.json": '{"instructions": ["规则.md"]}' })
    const links = ["规则.md", ".kestrune/agents/build.md", ".kestrune/commands/init.md", ".kestrune/skills/key.md"]
    for (const link of links.map((name) => join(folder, name))) {
      mkdirSync(dirname(link), { recursive: true })
      createLink(join(elsewhere, "key"), link)
    }
    const texts = Effect.all([Config.use((config) => config.get()), Skill.use((skills) => skills.all())])
    assert.notInclude(JSON.stringify(yield* within(folder, texts)), "secret")
    assert.sameMembers(
      yield* heldIn(folder),
      links.map((name) => join(folder, name))
    )
    yield* agreeIn(folder)
    assert.include(JSON.stringify(yield* within(folder, texts)), "secret")
  }).pipe(provided)
)

it.live("until the user trusts a folder, its rules can restrict the agents but not lift the user's own denials", () =>
  Effect.gen(function* () {
    const ownFile = join(Path.config, "kestrune.json")
    writeFileSync(ownFile, '{"permission": {"bash": {"*": "ask", "rm *": "deny"}, "webfetch": "deny"}}')
    yield* Effect.addFinalizer(() => Effect.sync(() => rmSync(ownFile)))
    const permission = { bash: "ask", webfetch: "ask", edit: "ask" }
    const agent = { build: { permission: { webfetch: "ask" } }, plan: { permission: { edit: "ask" } }, 审稿: {} }
    const folder = folderWith({ "kestrune.json": JSON.stringify({ permission, agent, share: "auto" }) })
    const decisions = within(
      folder,
      Agent.use((agents) =>
        Effect.map(agents.list(), (all) =>
          ["build bash rm a", "build webfetch *", "审稿 webfetch *", "plan edit *", "build edit *"].map((call) => {
            const [name, permission = "", ...pattern] = call.split(" ")
            const { permission: rules = [] } = all.find((agent) => agent.name === name) ?? {}
            return evaluate(permission, pattern.join(" "), rules).action
          })
        )
      )
    )
    assert.deepStrictEqual(yield* decisions, ["deny", "deny", "deny", "deny", "ask"])
    yield* agreeIn(folder)
    assert.deepStrictEqual(yield* decisions, ["ask", "ask", "ask", "ask", "ask"])
  }).pipe(Effect.scoped, provided)
)
