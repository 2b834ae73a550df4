/*
 * Runs the real Config and Agent services on files in temporary folders, with the agent generator
 * and the event bridge mocked. A typical test writes files, opens a fresh instance of the folder,
 * and compares the merged configuration or the exact text left on disk. The global folders, the
 * flags, one environment variable and the list of published events are shared by the whole file,
 * so they are reset after each test, and tests that use them can't overlap.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { afterEach, assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit, Layer, Scope } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ConfigPatch } from "#common/records/config/patch.ts"
import { Agent, AgentGenerator } from "#server/config/agent/agent.ts"
import { Config } from "#server/config/config.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { projectIn } from "#test/instance.ts"

/**
 * The test setup has to provide this variable. The exclamation mark only satisfies the compiler;
 * join would throw on undefined.
 */
const managed = process.env["KESTRUNE_TEST_MANAGED_CONFIG_DIR"]!
const published: string[] = []
/**
 * The events of one successful update, in their order. A test with two updates expects this list
 * twice in a row, so the events of concurrent updates must not interleave.
 */
const announced = ["config.updated", "agent.updated", "command.updated"]
const events = LayerNode.make({
  service: EventV2Bridge,
  layer: Layer.mock(EventV2Bridge, {
    // The comma expression records the type first and then returns a stub event, since push itself
    // would return a number.
    publish: (definition, data) => Effect.sync(() => (published.push(definition.type), { id: "", type: "", data }))
  })
})
const provided = Effect.provide(
  LayerNode.compile(LayerNode.group([Config.node, Agent.node]), [
    [AgentGenerator.node, Layer.mock(AgentGenerator, {})],
    [EventV2Bridge.node, events]
  ])
)

/**
 * Strings are written as they are, so that tests can use broken JSON, comments or Markdown; any
 * other value becomes JSON. With the default root, the names must be absolute paths, as globalFile
 * is.
 */
function write(files: Readonly<Record<string, unknown>>, root = "") {
  for (const [name, content] of Object.entries(files)) {
    const path = join(root, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content))
  }
}
/**
 * The real path matters because the temporary folder can be a symbolic link, as on macOS, and some
 * tests compare whole paths with those that Config reports.
 */
function project(files: Readonly<Record<string, unknown>> = {}) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "config-")))
  write(files, root)
  return root
}

/** Opens a new instance of a folder and runs an operation in it. */
const within = <A, E, R>(directory: string, operation: Effect.Effect<A, E, R>, worktree = directory) =>
  Effect.scopedWith((scope: Scope.Scope) =>
    Effect.provideService(operation, InstanceRef, { directory, worktree, project: projectIn(worktree), scope })
  )
/**
 * Each call opens a new instance, so files written since the last call are taken into account.
 * Without a worktree, undefined is passed on, and within falls back to the directory.
 */
const configOf = (directory: string, worktree?: string) =>
  within(
    directory,
    Config.use((config) => config.get()),
    worktree
  )
const change = (directory: string, config: ConfigInfo) =>
  within(
    directory,
    Config.use(({ update }) => update(config))
  )

const globalFile = join(Path.config, "kestrune.json")
// Clears what tests leave outside their own folders. A forgotten global or managed file would be
// merged into the configuration of the next test.
afterEach(() => {
  for (const folder of [Path.config, join(Path.home, ".kestrune"), managed]) {
    for (const name of ["kestrune.json", "kestrune.jsonc"]) rmSync(join(folder, name), { force: true })
  }
  Flag.KESTRUNE_CONFIG = undefined
  Flag.KESTRUNE_CONFIG_CONTENT = undefined
  // Needs delete: assigning undefined to a member of process.env stores the text "undefined".
  delete process.env["KESTRUNE_CONFIG_DIR"]
  // Empties the array in place, because the mocked bridge keeps pushing to this same one.
  published.length = 0
})

it.live("an agent that can't be understood is left out, unless it restricts a built-in one", () =>
  Effect.gen(function* () {
    const wrong = "---\npermission: { edit: never }\n---\n"
    const directory = project({ ".kestrune/agents/审稿.md": wrong, ".kestrune/agents/b.md": "Read" })
    // An effect is only a description, so load can run twice, each time in a new instance: first
    // with the two custom agents, then with plan.md added.
    const load = within(
      directory,
      Config.use((config) => Effect.all([config.get(), config.leftOut()]))
    )
    const [{ agent = {} }, leftOut] = yield* load
    assert.hasAllKeys(agent, ["b"])
    assert.deepStrictEqual(
      leftOut.map(({ data }) => data.path),
      [join(directory, ".kestrune/agents/审稿.md")]
    )
    // The same faulty text now belongs to the built-in agent plan. Leaving it out would silently
    // drop a restriction, so loading has to fail as a whole.
    write({ ".kestrune/agents/plan.md": wrong }, directory)
    // The error is a defect, which flip alone would not catch. Sandbox moves the whole cause into
    // the error channel, flip makes it the result, and squash takes the error out of it.
    assert.include(String(Cause.squash(yield* Effect.flip(Effect.sandbox(load)))), "plan.md: permission")
  }).pipe(provided)
)

it.live("each source overrides those before it", () =>
  Effect.gen(function* () {
    const root = project()
    const directory = join(root, "论文", "第一章")
    const extra = project()
    // Ordered from the weakest source to the strongest. A .kestrune folder beats the plain files,
    // even when it lies at the root and they lie in the deeper directory.
    const sources: readonly string[] = [
      globalFile,
      join(Path.config, "kestrune.jsonc"),
      join(Path.home, ".kestrune/kestrune.json"),
      join(root, "kestrune.json"),
      join(directory, "kestrune.json"),
      join(directory, "kestrune.jsonc"),
      join(root, ".kestrune/kestrune.json"),
      join(directory, ".kestrune/kestrune.json"),
      join(directory, "config.json"),
      join(extra, "named.json"),
      join(extra, "kestrune.json"),
      "KESTRUNE_CONFIG_CONTENT",
      join(managed, "kestrune.json")
    ]
    // Adds one source per round, and the newest must win the username each time. Going through the
    // list in another order would prove nothing, as a stronger source would already be there.
    for (const source of sources) {
      const content = { username: source, instructions: [source] }
      if (source === "KESTRUNE_CONFIG_CONTENT") Flag.KESTRUNE_CONFIG_CONTENT = JSON.stringify(content)
      else write({ [source]: content })
      if (source.endsWith("named.json")) Flag.KESTRUNE_CONFIG = source
      // Already true for named.json, which lies in the same folder. In that round the folder has
      // no kestrune.json yet, so the named file still wins; the next round adds one, and it takes
      // over.
      if (source.startsWith(extra)) process.env["KESTRUNE_CONFIG_DIR"] = extra
      assert.strictEqual((yield* configOf(directory, root)).username, source)
    }
    // Lists are joined instead of replaced, so the instructions name all sources in order of
    // precedence.
    assert.deepStrictEqual((yield* configOf(directory, root)).instructions, sources)
  }).pipe(provided)
)

it.live("reads a file in GB18030", () =>
  Effect.gen(function* () {
    const directory = project()
    writeFileSync(join(directory, "kestrune.json"), encodeGb18030('{"agent": {"审稿": {"prompt": "只读，不改。"}}}'))
    assert.strictEqual((yield* configOf(directory)).agent?.["审稿"]?.prompt, "只读，不改。")
  }).pipe(provided)
)

it.live(
  "joins the lists of all sources, removes duplicate plugins, and resolves their paths against the file that names them",
  () =>
    Effect.gen(function* () {
      // Skills are a plain list here and an object in the flag's content below, so both forms have
      // to merge. The scheme in capitals checks that a URL is recognised whatever its case.
      write({ [globalFile]: { plugin: ["cite@1", "./own.js"], skills: ["~/技能", "HTTPS://lab.test/skills"] } })
      const directory = project({
        "kestrune.json": { plugin: [["cite@2", { style: "gb" }]] },
        ".kestrune/plugins/a.js": ""
      })
      Flag.KESTRUNE_CONFIG_CONTENT = JSON.stringify({ plugin: ["file:///desktop.js"], skills: { paths: ["/desktop"] } })
      const { plugin, skills } = yield* configOf(directory)
      // The list is split into paths and URLs. The tilde stays as written.
      assert.deepStrictEqual(skills, { paths: ["~/技能", "/desktop"], urls: ["HTTPS://lab.test/skills"] })
      // "./own.js" is resolved against the global folder, whose file names it, and not against the
      // project. Of the two versions of cite, the later one survives with its options and in its
      // own place, after own.js.
      assert.deepStrictEqual(plugin, [
        pathToFileURL(join(Path.config, "own.js")).href,
        ["cite@2", { style: "gb" }],
        pathToFileURL(join(directory, ".kestrune/plugins/a.js")).href,
        "file:///desktop.js"
      ])
    }).pipe(provided)
)

// Each row holds a title, the project's files and the expected result. In the first row the plain
// "deny" has to become { "*": "deny" } before the exception can join it; replacing it would lose
// the prohibition. The last row is the counterpart of the test below: models and comments resemble
// known folder names, but must not count as misspelt ones.
it.live.each<[string, Readonly<Record<string, unknown>>, ConfigInfo]>([
  [
    "a prohibition to which a later source makes an exception",
    {
      "kestrune.json": { permission: { bash: "deny" } },
      "kestrune.jsonc": { permission: { bash: { "ls *": "allow" } } }
    },
    { permission: { bash: { "*": "deny", "ls *": "allow" } } }
  ],
  [
    "a provider that is switched off anywhere",
    { "kestrune.json": { disabled_providers: ["a"] }, "kestrune.jsonc": { disabled_providers: ["b"] } },
    { disabled_providers: ["a", "b"] }
  ],
  ["a plain file named like the folder", { ".kestrune": "notes" }, {}],
  ["a server without a type", { "kestrune.json": { mcp: { a: { headers: {} } } } }, { mcp: { a: {} } }],
  [
    "a server that a later source switches off",
    {
      "kestrune.json": { mcp: { a: { type: "remote", url: "x" } } },
      "kestrune.jsonc": { mcp: { a: { enabled: false } } }
    },
    { mcp: { a: { type: "remote", url: "x", enabled: false } } }
  ],
  ["folders of the user's own", { ".kestrune/models/a.md": "", ".kestrune/comments/a.md": "" }, {}]
])("takes %s", ([, files, expected]) =>
  Effect.map(configOf(project(files)), (config) => assert.deepStrictEqual(config, expected)).pipe(provided)
)

it.live("warns about a misspelt folder whose definitions would be ignored", () =>
  Effect.gen(function* () {
    const directory = project({ ".kestrune/comands/a.md": "A" })
    // Config reports the mistake as a defect. Catching it with succeed turns the error into an
    // ordinary result; if nothing were thrown, the configuration itself would arrive here and fail
    // the comparison.
    assert.deepInclude(yield* Effect.catchDefect(configOf(directory), Effect.succeed), {
      name: "ConfigDirectoryTypoError",
      data: { path: join(directory, ".kestrune"), dir: "comands", suggestion: "commands" }
    })
  }).pipe(provided)
)

it.live("shows placeholders in place of possible keys, and reports the unset variables", () =>
  Effect.gen(function* () {
    const key = "{env:CONFIG_TEST_KEY}"
    process.env["CONFIG_TEST_KEY"] = "heron-17"
    // Everything in here must be shown exactly as it stands in the file, including the
    // placeholders of variables that are not set. The empty region is an ordinary value and must
    // not be reported as unset.
    const unchanged = {
      provider: {
        a: { options: { apiKey: "{env:UNSET_A}" } },
        b: { options: { apiKey: "{env:UNSET_B}", region: "" } }
      },
      lsp: { pyright: { command: ["pyright"], env: { TOKEN: "{file:key.txt}" } } },
      plugin: [["cite", { key }]]
    }
    const remote = { type: "remote", url: `https://lab.test/?k=${key}`, headers: { "X-Key": key } }
    const local = { type: "local", command: ["run", `--key=${key}`], environment: { A_KEY: key, XAUTHORITY: "/x" } }
    // Covers two layouts: servers directly under mcp, and servers nested under "servers". The
    // nested one is expected at the top level, with enabled added and client_secret renamed to
    // clientSecret.
    const mcp = {
      local,
      open: { ...remote, oauth: false },
      servers: { moved: { ...remote, oauth: { client_secret: key } } }
    }
    // The prompt's file is read and its text shown, while the placeholder of apiKey stays. The key
    // is no known setting of an agent, so it also turns up under options.
    const agents = { agent: { writer: { prompt: "{file:prompt.txt}", apiKey: key } } }
    const directory = project({
      "kestrune.json": { ...unchanged, ...agents, mcp },
      "key.txt": "heron-18",
      "prompt.txt": "写"
    })

    const [config, shown, unset] = yield* within(
      directory,
      Config.use((service) =>
        Effect.gen(function* () {
          // All three calls share one instance, because the change below is made in place on the
          // object that get returned. The function and the AbortController added there must not
          // appear in what getPublic returns.
          const config = yield* service.get()
          // Plugins change the configuration like this.
          Object.assign(config.provider?.["a"]?.options ?? {}, { fetch, signal: new AbortController() })
          return [config, yield* service.getPublic(), yield* service.unsetVariables()] as const
        })
      )
    )
    // The counterpart of the public view: get holds the real values, from the variable and from
    // key.txt.
    assert.deepNestedInclude(config, { "agent.writer.options.apiKey": "heron-17", "lsp.pyright.env.TOKEN": "heron-18" })
    assert.deepStrictEqual<unknown>(shown, {
      ...unchanged,
      agent: { writer: { prompt: "写", apiKey: key, options: { apiKey: key }, permission: {} } },
      mcp: { local, open: mcp.open, moved: { ...remote, enabled: true, oauth: { clientSecret: key } } }
    })
    assert.deepStrictEqual(
      unset.map(({ setting, variable }) => `${setting.join(".")} ${variable}`),
      ["provider.a.options.apiKey UNSET_A", "provider.b.options.apiKey UNSET_B"]
    )
  }).pipe(provided)
)

it.live("every request fails with the configuration's error until it is fixed", () =>
  Effect.gen(function* () {
    const text =
      '{"share": "manual", // {env:HOME}\n"share": "s-1234",\n"agent": {\n"x": {"steps": 0}},\n"plugin": ["a",\n5]}'
    const directory = project({ "kestrune.json": text })
    const exit = yield* Effect.exit(configOf(directory))
    assert(Exit.isFailure(exit))
    assert.deepInclude(Cause.squash(exit.cause), {
      name: "ConfigInvalidError",
      data: {
        path: join(directory, "kestrune.json"),
        issues: [
          { message: 'Expected "manual" | "auto" | "disabled"', path: ["share"], line: 2 },
          { message: "Expected a value greater than 0", path: ["agent", "x", "steps"], line: 4 },
          { message: "Expected string | array", path: ["plugin", "1"], line: 6 }
        ]
      }
    })
    // A byte order mark before the JSON must not count as a syntax error. The successful read also
    // shows that the earlier failure doesn't outlast its instance.
    write({ "kestrune.json": "\uFEFF{}" }, directory)
    assert.deepStrictEqual(yield* configOf(directory), {})
  }).pipe(provided)
)

it.live("keeps the order of permission rules, and reads the older formats of agents", () =>
  Effect.gen(function* () {
    // maxSteps is expected as steps, tone lands in options, and the switches under tools become
    // permission rules. For bash both forms exist, and "ask" from permission has to win over true.
    const writer = { tools: { bash: true, write: false }, permission: { bash: "ask" }, maxSteps: 5, tone: "dry" }
    const directory = project({ "kestrune.json": { permission: { zotero: "allow", "*": "ask" }, agent: { writer } } })
    const agent = yield* within(
      directory,
      Agent.use((agents) => agents.get("writer"))
    )
    assert.deepInclude(agent, { steps: 5, options: { tone: "dry" } })
    const rules = agent?.permission.map(({ permission, action }) => `${permission} ${action}`) ?? []
    // The order is part of the expectation: "zotero" stays before "*", as in the file, and the
    // agent's own rules follow the general ones. Switching off write yields a denial of edit.
    const expected = ["zotero allow", "* ask", "bash ask", "edit deny"]
    // The agent may have further rules on either side, so only a run of four is compared, starting
    // at the first. If that rule is missing, the index is -1 and the slice can't match.
    const first = rules.indexOf("zotero allow")
    assert.deepStrictEqual(rules.slice(first, first + expected.length), expected)
  }).pipe(provided)
)

describe("update", () => {
  it.live("applies the denials of a config.json with a misspelt key", () =>
    Effect.gen(function* () {
      // An unknown key must not cost the file its denials: modle is dropped, and the tools setting
      // still applies.
      const directory = project({ "config.json": { tools: { edit: false }, modle: "x" } })
      assert.deepStrictEqual(yield* configOf(directory), { tools: { edit: false } })
    }).pipe(provided)
  )

  it.live("ignores an empty change, and refuses a model that would make the file look like another program's", () =>
    Effect.gen(function* () {
      const text = '{"username":"ann"}'
      const directory = project({ "config.json": text })
      yield* change(directory, {})
      // The model has no provider before a slash. Written to config.json, it would make the file
      // resemble those that a test below expects to be ignored, and the username would be lost
      // with it.
      yield* Effect.flip(change(directory, { model: "resnet50" }))
      assert.strictEqual(readFileSync(join(directory, "config.json"), "utf8"), text)
      assert.deepStrictEqual(published, [])
    }).pipe(provided)
  )

  it.live("keeps existing settings, also with concurrent updates", () =>
    Effect.gen(function* () {
      const directory = project({ "config.json": '{\n  // me\n  "username": "ann"\n}' })
      const agents = { writer: { prompt: "Write.", tone: "dry" } }
      // Both updates edit the same file. If each started from the original text, the later write
      // would erase the other's setting.
      yield* Effect.all([change(directory, { share: "manual" }), change(directory, { agent: agents })], {
        concurrency: 2
      })
      assert.include(readFileSync(join(directory, "config.json"), "utf8"), '// me\n  "username": "ann"')
      const { username, share, agent } = yield* configOf(directory)
      assert.deepStrictEqual([username, share, agent?.["writer"]?.options], ["ann", "manual", { tone: "dry" }])
      assert.deepStrictEqual(published, [...announced, ...announced])
    }).pipe(provided)
  )

  // Functions build these texts only when their test runs, and the short names keep 20 MB out of
  // the test titles. The 100,000 open brackets would exhaust the stack of a parser that recurses
  // without a limit.
  const large: Readonly<Record<string, () => string>> = {
    "a picture of 20 MB": () => JSON.stringify({ picture: "a".repeat(20e6) }),
    "endless lists": () => "[".repeat(100_000)
  }
  // A model with a slash does not settle whose file it is: next to epochs or mcpServers it still
  // belongs to another program.
  it.live.each([
    '{"model": "google/bert", "epochs": 3}',
    '{"model": {"layers": 12}}',
    "[1, 2",
    "{'lr': 1}",
    '{"model": "resnet50"}',
    '{"server": {"port": 80}}',
    '{"mcpServers": {"a": {"command": "a"}}, "model": "a/b"}',
    '{"permissions": ["storage"], "tools": {"lint": true}}',
    "a picture of 20 MB",
    "endless lists"
  ])("doesn't write to a config.json of another program: %s", (name) =>
    Effect.gen(function* () {
      // Names that are not in the table are themselves the file's text.
      const text = large[name]?.() ?? name
      const directory = project({ "config.json": text })
      assert.deepStrictEqual(yield* configOf(directory), {})
      yield* change(directory, { username: "ann" })
      assert.strictEqual(readFileSync(join(directory, "config.json"), "utf8"), text)
      // The username is read back although config.json is unchanged, so the update must have gone
      // to another file.
      assert.deepStrictEqual(yield* configOf(directory), { username: "ann" })
    }).pipe(provided)
  )

  // These resemble the files above but must be reported instead of ignored, because ignoring one
  // could drop a denial without a word. Text that can't be parsed gives ConfigJsonError, the
  // second row because of its full-width colons; a wrong value or a missing file gives
  // ConfigInvalidError.
  it.live.each([
    ["ConfigJsonError", '{"username": "ann" "share": "auto"}'],
    ["ConfigJsonError", '{"permission"：{"edit"："deny"}}'],
    ["ConfigInvalidError", '{"username": "{file:gone}"}'],
    ["ConfigInvalidError", '{"permission": {"edit": "deny"}, "share": "never", "theme": "dark"}'],
    ["ConfigInvalidError", '{"permission": {"edit": "deny", "bash": "denny"}}'],
    ["ConfigInvalidError", '{"permission": {"bash": "denny"}}'],
    ["ConfigInvalidError", '{"permissions": [{"action": "edit", "resource": "*", "effect": "deny"}]}']
  ] as const)("reports a mistake in our config.json as %s: %s", ([name, text]) =>
    Effect.gen(function* () {
      const directory = project({ "config.json": text })
      const suits = within(
        directory,
        Config.use((config) => config.suitsFirstRuntime())
      )
      // The same mistake arrives in two ways: as a defect when reading, and as a typed failure
      // when updating, which flip catches in the next line.
      assert.propertyVal(yield* Effect.catchDefect(suits, Effect.succeed), "name", name)
      assert.strictEqual((yield* Effect.flip(change(directory, { username: "bob" }))).name, name)
      assert.strictEqual(readFileSync(join(directory, "config.json"), "utf8"), text)
    }).pipe(provided)
  )
})

describe("updateGlobal", () => {
  const update = (patch: ConfigPatch) => Config.use(({ updateGlobal }) => updateGlobal(patch))

  it.live("removes null members from both files, and writes no file without a change", () =>
    Effect.gen(function* () {
      const plain = '{"shell":"zsh","username":"ann"}'
      write({ [globalFile]: plain })
      // Both patches change nothing, since the members they remove don't exist. The text must stay
      // identical, without an empty provider object left behind by the second.
      for (const patch of [{}, { model: null, provider: { lab: null } }]) yield* update(patch)
      assert.strictEqual(readFileSync(globalFile, "utf8"), plain)

      write({ [`${globalFile}c`]: { shell: "fish", provider: { lab: { name: "Lab", api: "x" } } } })
      // The shell is set in both files, so removing "fish" alone would bring "zsh" back. The null
      // inside the new hub entry must not be stored either.
      yield* update({ shell: null, provider: { lab: { api: null }, hub: { name: "Hub", api: null } } })
      assert.deepStrictEqual(yield* Config.use(({ getGlobal }) => getGlobal()), {
        username: "ann",
        provider: { lab: { name: "Lab" }, hub: { name: "Hub" } }
      })
    }).pipe(provided)
  )

  it.live("enables a provider that the other file disables", () =>
    Effect.gen(function* () {
      write({ [globalFile]: { disabled_providers: ["a", "b"] }, [`${globalFile}c`]: { share: "auto" } })
      // The lists of both files are joined on reading. Writing ["b"] to the .jsonc file alone
      // would still give a and b, so "a" has to leave the other file too.
      yield* update({ disabled_providers: ["b"] })
      const { disabled_providers } = yield* Config.use(({ getGlobal }) => getGlobal())
      assert.deepStrictEqual(disabled_providers, ["b"])
    }).pipe(provided)
  )

  it.live("writes only if something changes", () =>
    Effect.gen(function* () {
      assert.deepStrictEqual(yield* update({ username: "ann" }), { info: { username: "ann" }, needsRestart: true })
      const { mtimeMs, mode } = statSync(globalFile)
      // Only the owner may read or write the file. The mask removes the bits for the file type,
      // and Windows is skipped because it has no such permissions.
      if (process.platform !== "win32") assert.strictEqual(mode & 0o777, 0o600)
      assert.deepStrictEqual(yield* update({ username: "ann" }), { info: { username: "ann" }, needsRestart: false })
      // An unchanged modification time shows that the second update wrote nothing, and the single
      // run of events below that it announced nothing.
      assert.strictEqual(statSync(globalFile).mtimeMs, mtimeMs)
      assert.deepStrictEqual(published, announced)
    }).pipe(provided)
  )

  it.live("keeps the concurrent changes of several servers", () =>
    Effect.gen(function* () {
      const names = Array.from({ length: 6 }, (_, index) => `writer${index}`)
      // Provides the services to each update separately instead of once to the whole test, to
      // stand for several servers that write to one global file.
      const updates = names.map((name) => provided(update({ agent: { [name]: {} } })))
      yield* Effect.all(updates, { concurrency: "unbounded" })
      assert.sameMembers(Object.keys(JSON.parse(readFileSync(globalFile, "utf8")).agent), names)
    })
  )

  const twice = '{"provider": {"one": {"name": "1"}}, "provider": {"two": {"name": "2"}}}'
  it.live.each(['{"username": "ann" "share": "auto"}', '{"username": 1}', "{} // \xce\xd2", twice])(
    "leaves %s as it is",
    (text) =>
      Effect.gen(function* () {
        // Latin-1 turns each character into one byte, so the third text ends in the bytes CE D2,
        // which are not valid UTF-8. Comparing bytes afterwards reveals any re-encoding that a
        // comparison of strings could hide.
        const bytes = Buffer.from(text, "latin1")
        writeFileSync(globalFile, bytes)
        assert.strictEqual((yield* Effect.exit(update({ username: "bob" })))._tag, "Failure")
        assert.deepStrictEqual(readFileSync(globalFile), bytes)
      }).pipe(provided)
  )

  it.live("keeps the placeholders of a list that a page sends back with one more entry", () =>
    Effect.gen(function* () {
      write({ [globalFile]: { enabled_providers: ["{env:HOME}", "a"] } })
      // The page receives the value of HOME, not the placeholder, and sends that value back. The
      // update has to recognise it as unchanged and keep the original entry.
      const { enabled_providers: known = [] } = yield* Config.use((config) => config.getGlobal())
      yield* update({ enabled_providers: [...known, "b"] })
      const stored: unknown = JSON.parse(readFileSync(globalFile, "utf8"))
      assert.deepStrictEqual(stored, { enabled_providers: ["{env:HOME}", "a", "b"] })
    }).pipe(provided)
  )

  it.live("prefers the .jsonc file, and keeps placeholders", () =>
    Effect.gen(function* () {
      const text = '{\n  // from the shell\n  "username": "{env:HOME}"\n}\n'
      write({ [`${globalFile}c`]: text })
      assert.deepStrictEqual((yield* update({ share: "auto" })).info, { username: process.env["HOME"]!, share: "auto" })
      // Only the comma and the new line may differ: the comment, the indentation and the
      // placeholder stay, although the returned info contains the value of HOME.
      assert.strictEqual(readFileSync(`${globalFile}c`, "utf8"), text.replace('"\n}', '",\n  "share": "auto"\n}'))
    }).pipe(provided)
  )
})
