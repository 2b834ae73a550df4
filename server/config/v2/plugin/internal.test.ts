import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Schedule } from "effect"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import { pluginInternal, waitForInternalPlugins } from "#server/config/v2/plugin/internal.ts"
import { PluginV2 } from "#server/config/v2/plugin/plugin.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { RepositoryCache } from "#server/config/v2/reference/cache.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { Database } from "#server/runtime/database/database.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { folderWith } from "#test/tool.ts"

const broken = { id: "broken", effect: () => Effect.fail(new Error("an internal plugin that fails")) }
const nodes = [AgentV2.node, CommandV2.node, PluginV2.node, pluginInternal, ReferenceV2.node, SkillV2.node] as const

/** The services of a folder, after its registries are filled. */
function openedWith(files: Readonly<Record<string, string>>) {
  const directory = folderWith(files)
  const cloned: string[] = []
  const ensure: RepositoryCache["Service"]["ensure"] = ({ reference }) =>
    Effect.sync(() => void cloned.push(reference.label))
  const layer = LayerNode.compile(LayerNode.group(nodes), [
    [
      CatalogPlugins.node,
      Layer.succeed(CatalogPlugins, { catalog: {}, integration: {}, aisdk: {}, plugins: [broken] } as never)
    ],
    [Database.node, Database.at(":memory:")],
    [Location.node, Layer.succeed(Location, { directory, project: { id: "p", directory } })],
    [RepositoryCache.node, Layer.mock(RepositoryCache, { ensure })]
  ])
  return {
    directory,
    cloned,
    layer: Layer.tap(layer, (services) => Effect.provideContext(waitForInternalPlugins, services))
  }
}

it.live("registers the built-in agents and commands, modified and extended by the configuration", () => {
  const { layer } = openedWith({
    "kestrune.json": JSON.stringify({
      default_agent: "plan",
      permissions: [
        { action: "*", resource: "$HOME/x", effect: "allow" },
        { action: "*", resource: "~\\x", effect: "deny" }
      ],
      agents: {
        build: { request: { headers: { a: "1" }, body: { top_k: 1 } }, variant: "high" },
        general: { disabled: true }
      },
      commands: { review: { template: "Mine", variant: "high" } }
    }),
    ".kestrune/agents/论文/审稿.md":
      "---\nmodel: lab/m1\nvariant: high\npermissions: [{action: edit, resource: ~/y, effect: deny}]\n---\n\nRead\n",
    ".kestrune/agent/explore.md": "---\ntemperature: 0.3\nname: other\n---\n",
    ".kestrune/agents/explore.md": "---\nmodel: lab/m2#low\n---\n",
    ".kestrune/agents/wrong.md": "---\nsteps: none\n---\n",
    ".kestrune/agents/build.md": "---\nsteps: none\npermission: { bash: deny, edit: allow }\n---\n",
    ".kestrune/modes/draft.md":
      "---\nmode: subagent\npermissions: [{action: shell, resource: rm *, effect: deny}, {action: write, resource: x, effect: ask}]\n---\nDraft",
    ".kestrune/commands/git/commit.md": "---\nmodel: lab/m1\n---\nCommit $1"
  })
  return Effect.gen(function* () {
    const agents = yield* AgentV2
    const names = (yield* agents.all()).map(({ id }) => id)
    assert.sameMembers(names, ["build", "plan", "explore", "title", "summary", "compaction", "draft", "论文/审稿"])
    assert.strictEqual((yield* agents.select()).id, "plan")
    const [build, plan, explore, own, draft] = yield* Effect.forEach(
      ["build", "plan", "explore", "论文/审稿", "draft"],
      (id) => Effect.map(agents.get(id), (agent) => agent!)
    )
    assert.deepStrictEqual(build!.request, { headers: { a: "1" }, body: { top_k: 1 } })
    assert.notProperty(build, "model")
    const ofBuild = build!.permissions.filter(({ action }) => action === "bash" || action === "edit")
    assert.deepStrictEqual(ofBuild.at(-1), { action: "bash", resource: "*", effect: "deny" })
    assert.deepInclude(explore, { model: { providerID: "lab", id: "m2", variant: "low" } })
    assert.deepStrictEqual(explore!.request.body, { temperature: 0.3 })
    assert.isNotEmpty(explore!.system)
    assert.deepInclude(own, { mode: "all", system: "Read", model: { providerID: "lab", id: "m1", variant: "high" } })
    assert.deepInclude(draft, { mode: "primary", system: "Draft" })
    // The names of tools stand for the permissions that these ask for.
    const drafts = draft!.permissions.filter(({ resource }) => resource === "rm *" || resource === "x")
    assert.deepStrictEqual(drafts, [
      { action: "bash", resource: "rm *", effect: "deny" },
      { action: "edit", resource: "x", effect: "ask" }
    ])

    const general = [
      { action: "*", resource: `${Path.home}/x`, effect: "allow" },
      { action: "*", resource: `${Path.home}\\x`, effect: "deny" }
    ]
    const mine = { action: "edit", resource: `${Path.home}/y`, effect: "deny" }
    for (const { permissions } of [build!, own!]) assert.includeDeepMembers([...permissions], general)
    assert.deepInclude(own!.permissions, mine)
    const last = plan!.permissions.findLast(({ action }) => action === "edit" || action === "*")
    assert.deepStrictEqual(last, { action: "edit", resource: "*", effect: "deny" })

    const commands = yield* CommandV2
    assert.containSubset(yield* commands.get("review"), { template: "Mine", subtask: true })
    assert.notProperty(yield* commands.get("review"), "model")
    assert.containSubset(yield* commands.get("git/commit"), { template: "Commit $1", model: { id: "m1" } })
    assert.include((yield* commands.get("init"))?.template, "AGENTS.md")
  }).pipe(Effect.provide(layer))
})

it.live("finds skills and references in the configured places", () => {
  const { directory, cloned, layer } = openedWith({
    "kestrune.json": JSON.stringify({
      skills: ["extra", "extra"],
      references: {
        旧稿: { path: "old", description: "Drafts" },
        "data/notes": "x",
        notes: "data/notes",
        lab: { repository: "https://ann:secret@lab.test/a/b", branch: "main" },
        local: "file:///x.git",
        share: "file://lab.test/x.git",
        site: "https://lab.test",
        bad: { repository: "a/b", branch: "--upload-pack=x" },
        later: "./first"
      }
    }),
    ".kestrune/kestrune.json": JSON.stringify({ references: { later: "someone/thesis" } }),
    "data/notes/a.txt": "",
    "extra/cite.md": "---\ndescription: Cites\n---\nDo",
    ".kestrune/skills/plot/SKILL.md": "---\nname: plot\n---\nPlot"
  })
  return Effect.gen(function* () {
    const skills = yield* SkillV2
    const permissions = [{ action: "skill", resource: "pl*", effect: "deny" } as const]
    const all = (yield* skills.list()).map(({ name }) => name)
    assert.deepStrictEqual(all, ["customize-kestrune", "plot", "cite"])
    const available = (yield* skills.available({ permissions })).map(({ name }) => name)
    assert.deepStrictEqual(available, ["customize-kestrune", "cite"])

    const found = yield* ReferenceV2.use((references) => references.list())
    const paths = Object.fromEntries(found.map(({ name, path }) => [name, path]))
    assert.hasAllKeys(paths, ["旧稿", "notes", "lab", "later"])
    assert.deepInclude(paths, { 旧稿: join(directory, "old"), notes: join(directory, "data/notes") })
    assert.isTrue(paths["lab"]!.startsWith(Path.repos))
    assert.notInclude(paths["lab"]!, "secret")
    assert.sameMembers(cloned, ["lab.test/a/b", "someone/thesis"])
  }).pipe(Effect.provide(layer))
})

it.live("loads the configured plugins last, each with its options", () => {
  const entering = (id: string, name: string) =>
    `export default { id: "${id}", setup: ({ agent, options }) =>
      agent.transform((agents) => agents.update("${name}" + (options.suffix ?? ""), () => {})) }`
  const { layer } = openedWith({
    "kestrune.json": JSON.stringify({
      plugins: ["./missing.js", { package: "./own/index.js", options: { suffix: "-2" } }, "file://elsewhere/a.js"]
    }),
    "own/index.js": entering("own", "one"),
    ".kestrune/plugins/b.js": entering("b", "two"),
    ".kestrune/plugin/first.js": 'export default { id: "first", server: () => ({}) }',
    ".kestrune/plugin/c.mjs": entering("c", "no"),
    ".kestrune/plugin/throws.js": 'throw new Error("x")'
  })
  return Effect.gen(function* () {
    const names = Effect.map(
      AgentV2.use((agents) => agents.all()),
      (all) => all.map(({ id }) => id).slice(7)
    )
    const all = Effect.repeat(names, { until: ({ length }) => length === 2, schedule: Schedule.spaced("10 millis") })
    assert.deepStrictEqual(yield* Effect.timeout(all, "5 seconds"), ["one-2", "two"])
  }).pipe(Effect.provide(layer))
})
