/*
 * Runs the `Npm` service and the specifier parser against a registry that is started for each test
 * and reached through stubbed environment variables. Tests publish small packages, install them
 * into the store or a temporary folder, and then inspect the files, the requests the registry
 * received, and a trace file that any executed script would create. The environment is restored
 * after each test.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { afterEach, expect, vi } from "vitest"
import { parseSpecifier, registryOf } from "#server/config/npm/installer.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { Path } from "#server/runtime/global.ts"
import { Process } from "#server/runtime/process/process.ts"
import { startRegistry } from "#test/stand-in/registry.ts"

const setUp = Effect.gen(function* () {
  const registry = yield* startRegistry
  // Has to happen before the first call of `npm`, because the installer copies `process.env`
  // whenever it loads its settings.
  for (const [name, value] of Object.entries(registry.environment)) vi.stubEnv(name, value)
  const folder = mkdtempSync(join(tmpdir(), "论文-"))
  const trace = join(folder, "script-has-run")
  // Any script that runs creates the trace file, so its absence shows that none did.
  const scripts = { preinstall: `touch ${trace}`, postinstall: `touch ${trace}`, prepare: `touch ${trace}` }
  return { ...registry, npm: yield* Npm, folder, trace, scripts }
})
/**
 * Builds the service and the stage anew for each test. `it.live` uses the real clock, as real
 * installs and processes need.
 */
const test = (name: string, body: (stage: Effect.Success<typeof setUp>) => Effect.fn.Return<void, unknown>) =>
  it.live(name, () => Effect.provide(Effect.flatMap(setUp, Effect.fnUntraced(body)), Npm.layer))

afterEach(() => vi.unstubAllEnvs())

test("fetches a package once, with its dependencies and without its scripts", function* (stage) {
  const { npm, publish, requests, scripts } = stage
  publish({ manifest: { name: "bird", scripts }, files: { "index.js": "module.exports = '苍鹭'" } })
  publish({
    manifest: {
      name: "@lab/cite",
      scripts,
      dependencies: { bird: "^1" },
      exports: { ".": { types: "./a.d.ts", require: "./cli.js", import: "./a.mjs" } },
      bin: { cite: "cli.js", "cite-server": "cli.js" }
    },
    files: { "a.mjs": "", "cli.js": "#!/usr/bin/env node\nconsole.log(require('bird'))" }
  })
  const [first, second] = yield* Effect.all([npm.add("@lab/cite"), npm.add("@lab/cite@latest")], { concurrency: 2 })
  expect(first).toEqual(second)
  // "types" is no condition that the resolver knows, and "import" is tried before "require", so
  // a.mjs wins over cli.js.
  expect(first.entrypoint).toMatch(/^file:.*\/@lab\/cite\/a\.mjs$/)
  // One archive for the package and one for its dependency. A repeated install would raise the
  // count.
  expect(requests.filter((path) => path.endsWith(".tgz"))).toHaveLength(2)

  const count = requests.length
  // With two executables and no wanted name, the one named like the package without its scope is
  // chosen: "cite".
  const program = (yield* npm.which("@lab/cite"))!
  expect((yield* Effect.promise(() => Process.text([program]))).text).toBe("苍鹭\n")
  expect(yield* npm.which("@lab/cite", "cite-server")).toMatch(/cite-server(\.cmd)?$/)
  expect(yield* npm.which("@lab/cite", "other")).toBeUndefined()
  // Compared before the next lookup, which has to ask the registry. Up to here `which` was served
  // from the store alone.
  expect([requests.length, existsSync(stage.trace)]).toEqual([count, false])
  expect(yield* npm.which("unpublished")).toBeUndefined()
  // The alias is installed under its own name, and without "exports" and "main" the entry point
  // falls back to index.js.
  expect((yield* npm.add("heron@npm:bird@1")).entrypoint).toMatch(/\/heron\/index\.js$/)
})

test("asks a mirror at its new address", function* ({ folder }) {
  // Both spellings are stubbed, so that neither can bring back another registry.
  for (const name of ["npm_config_registry", "NPM_CONFIG_REGISTRY"]) vi.stubEnv(name, "https://registry.npm.taobao.org")
  expect(yield* registryOf(folder)).toBe("https://registry.npmmirror.com/")
})

test("installs only intact packages of the registry, and leaves no incomplete one", function* (stage) {
  const { npm, publish, folder, scripts } = stage
  writeFileSync(join(folder, "package.json"), JSON.stringify({ name: "local", version: "1.0.0", scripts }))
  // The same server under another host name, so the address no longer belongs to the registry.
  const elsewhere = publish({ manifest: { name: "loose" } }).replace("127.0.0.1", "localhost")
  publish({ manifest: { name: "refused-tampered" }, isTampered: true })
  publish({ manifest: { name: "refused-remote", dependencies: { loose: elsewhere } } })
  publish({ manifest: { name: "refused-git", dependencies: { loose: `git+file://${folder}` } } })
  // The first three are valid registry specifiers and fail inside the installer, two of them
  // through an indirect dependency. The other five are rejected by `registrySpecifier` before a
  // folder is created.
  for (const [specifier, message] of [
    ["refused-tampered", /integrity/],
    ["refused-remote", /disabled/],
    ["refused-git", /disabled/],
    ...[elsewhere, `a@${elsewhere}`, "user/repo", `a@file:${folder}`, "../a"].map(
      (text) => [text, /no package/] as const
    )
  ] as const) {
    expect((yield* Effect.flip(npm.add(specifier))).message).toMatch(message)
  }
  // Covers the final folders and the ".partial" ones, since both begin with the package's name.
  expect(readdirSync(join(Path.cache, "packages")).filter((name) => name.startsWith("refused"))).toEqual([])
  expect(existsSync(stage.trace)).toBe(false)
})

test("installs the packages of a manifest without scripts, whatever its .npmrc allows, and changes no file of the user", function* (stage) {
  const { npm, publish, requests, folder, scripts } = stage
  for (const name of ["one", "two"]) publish({ manifest: { name, scripts } })
  const manifest = JSON.stringify({ scripts, dependencies: { one: "1" } })
  writeFileSync(join(folder, "package.json"), manifest)
  // Tries to loosen two safeguards, which are applied after the loaded settings and therefore win.
  writeFileSync(join(folder, ".npmrc"), "ignore-scripts=false\nallow-directory=all")
  yield* npm.install(folder)
  const count = requests.length
  // Manifest, lock file and added packages are unchanged, so the stamp matches and the installer
  // isn't started.
  yield* npm.install(folder)
  expect(requests).toHaveLength(count)

  // The added package changes the stamp, so the installer runs again, and "one" stays because the
  // manifest still asks for it.
  yield* npm.install(folder, [{ name: "two" }])
  expect(readdirSync(join(folder, "node_modules"))).toEqual(expect.arrayContaining([".gitignore", "one", "two"]))
  // No package-lock.json appears, because the installer runs with `save: false`.
  expect(readdirSync(folder).toSorted()).toEqual([".npmrc", "node_modules", "package.json"])
  expect(readFileSync(join(folder, "package.json"), "utf8")).toBe(manifest)

  // The new manifest invalidates the stamp. The folder dependency is refused although .npmrc
  // allows directories.
  writeFileSync(join(folder, "package.json"), JSON.stringify({ dependencies: { up: `file:${tmpdir()}` } }))
  expect((yield* Effect.flip(npm.install(folder))).message).toMatch(/disabled/)
})

// "npm:a" is an alias without a name of its own, so the package behind it is read. A text that
// names no package is returned whole with an empty version, which `registrySpecifier` treats as a
// failure.
it.effect.each([
  ["a", "a", "latest"],
  ["a@1.2.3", "a", "1.2.3"],
  ["@scope/a@^2", "@scope/a", "^2"],
  ["npm:a", "a", "latest"],
  ["npm:a@2", "a", "2"],
  ["no name!", "no name!", ""]
] as const)("reads the specifier %s", ([text, pkg, version]) =>
  Effect.map(parseSpecifier(text), (parsed) => expect(parsed).toEqual({ pkg, version }))
)
