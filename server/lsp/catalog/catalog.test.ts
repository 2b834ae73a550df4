/*
 * Follows a file's path to the command that starts its language server, using folders made for
 * each case. The first table calls a server's `root` directly. The later launch tests go through
 * `launch`, which runs the definition on a machine with chosen programs, packages and flags, and
 * turns the result into one line of text. The gopls and jdtls tests also write to the shared
 * `Path.bin`, so they remove their files at the end even when they fail. The last test needs no
 * machine: it checks how settings change the list of servers.
 */
import { existsSync, readFileSync, renameSync, rmSync, utimesSync } from "node:fs"
import { basename, join, relative } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import { Npm } from "#server/config/npm/npm.ts"
import { catalog } from "#server/lsp/catalog/catalog.ts"
import { enabledServers } from "#server/lsp/catalog/enabled.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { type Machine, onMachine } from "#test/programs.ts"
import { folderWith } from "#test/tool.ts"

type Files = Readonly<Record<string, string>>

const services = LayerNode.group([FSUtil.node, Npm.node, RuntimeFlags.node])
/**
 * Searches the whole catalog, not the enabled servers. The `!` hides a misspelled id, which then
 * fails at the first property access.
 */
const server = (id: string) => catalog.find((one) => one.id === id)!
/**
 * The line breaks inside `<modules>` check that the search for modules also matches across lines.
 */
const pom = (modules: string) => `<project><modules>\n${modules}\n</modules></project>`

// The worktree contains the open folder "p", and the file is in "p/a/b".
it.live.each<[id: string, files: Files, root: string | undefined]>([
  ["pyright", { "p/a/setup.py": "", "p/pyproject.toml": "" }, "p/a"],
  ["pyright", { "pyproject.toml": "" }, "p"],
  ["typescript", { "p/a/yarn.lock": "", "p/deno.json": "" }, undefined],
  ["deno", { "p/a/yarn.lock": "" }, undefined],
  ["rust", { "p/a/Cargo.toml": "[package]" }, "p/a"],
  ["rust", { "p/a/Cargo.toml": "[package]", "Cargo.toml": "[workspace]" }, ""],
  ["jdtls", { "p/a/gradlew": "", "p/settings.gradle": "" }, "p"],
  ["jdtls", { "p/a/b/pom.xml": "", "p/pom.xml": pom("<module> .\\a\\b/ </module>") }, "p"],
  ["jdtls", { "p/a/pom.xml": "", "p/pom.xml": pom("<!-- <module>a</module> --><module>c</module>") }, "p/a"],
  ["jdtls", {}, undefined],
  ["kotlin-ls", { "p/a/b/pom.xml": "", "p/a/build.gradle.kts": "" }, "p/a"]
])("finds the root for %j", ([id, files, expected]) =>
  Effect.gen(function* () {
    const worktree = folderWith(files)
    // The file itself doesn't exist, because the finders only use its path and look for markers
    // from its folder upwards.
    const root = yield* server(id).root(join(worktree, "p/a/b/file"), { worktree, directory: join(worktree, "p") })
    // An undefined root stays undefined, while the worktree itself becomes "". The Rust row with a
    // workspace above "p" expects exactly that difference.
    assert.strictEqual(root && withSlashes(relative(worktree, root)), expected)
  }).pipe(Effect.provide(FSUtil.layer))
)

/** Returns the command with the program's base name, and the initialization options. The folder is written as ".". */
function launch(id: string, files: Files, machine: Omit<Machine, "directory">) {
  const directory = folderWith(files)
  // Root, open folder and worktree are the same here, so upward searches end in this folder. The
  // scope closes once the text is made, which releases whatever the lookup added to it.
  return server(id)
    .launch({ root: directory, instance: { directory, worktree: directory } })
    .pipe(
      Effect.map((found) => {
        if (found === undefined) return undefined
        const [program = "", ...args] = found.command
        // Without options, `JSON.stringify` returns undefined, and the empty list in its place
        // disappears in `flat`. So "oxlint --lsp" has no trailing space, whereas empty options
        // still show as "{}".
        return (
          [basename(program), ...args, JSON.stringify(found.initialization) ?? []]
            .flat()
            .join(" ")
            // JSON contains each backslash of a Windows path twice.
            .replaceAll("\\\\", "/")
            .replaceAll(withSlashes(directory), ".")
        )
      }),
      Effect.scoped,
      onMachine(services, { directory, ...machine })
    )
}

const python = process.platform === "win32" ? "venv/Scripts/python.exe" : "venv/bin/python"
const flags = { disableLspDownload: true }
const packages = {
  pyright: "/fetched",
  "vscode-langservers-extracted": "/fetched",
  "typescript-language-server": "/fetched",
  "@biomejs/biome": "/fetched",
  biome: "/stranger"
}

// Undefined means that the server isn't available, which is not an error. In the gopls row `go`
// would fail, but with downloads disabled the install is never tried, so the result is undefined.
it.live.each<[id: string, files: Files, machine: Omit<Machine, "directory">, command: string | undefined]>([
  ["pyright", { [python]: "" }, { packages }, `fetched --stdio {"pythonPath":"./${python}"}`],
  ["pyright", {}, { packages, programs: { "pyright-langserver": "" } }, "pyright-langserver --stdio {}"],
  ["pyright", {}, { packages, flags }, undefined],
  ["typescript", {}, { packages }, undefined],
  // The project contains code that resolves under the name of a package which isn't installed.
  [
    "typescript",
    { "package.json": '{"name":"typescript","exports":{"./*":"./a.js"}}', "a.js": "" },
    { packages },
    undefined
  ],
  [
    "typescript",
    { "node_modules/typescript/lib/tsserver.js": "" },
    { packages, flags },
    'fetched --stdio {"tsserver":{"path":"./node_modules/typescript/lib/tsserver.js"}}'
  ],
  ["typescript", { "node_modules/typescript/package.json": "{}" }, { flags }, "tsc --lsp --stdio"],
  ["astro", { "node_modules/typescript/package.json": "{}" }, { packages }, undefined],
  ["eslint", { "node_modules/eslint.js": "" }, { packages }, undefined],
  ["biome", { "node_modules/biome/index.js": "" }, { packages }, undefined],
  ["biome", { "node_modules/@biomejs/biome/package.json": "{}" }, { packages }, "fetched lsp-proxy --stdio"],
  ["oxlint", {}, { programs: { oxlint: "echo --lsp" } }, "oxlint --lsp"],
  ["oxlint", {}, { programs: { oxlint: "echo --fix", oxc_language_server: "" } }, "oxc_language_server"],
  ["gopls", {}, { programs: { go: "exit 1" }, flags }, undefined],
  ["jdtls", {}, { programs: { java: `echo 'openjdk version "1.8.0_392"' >&2` } }, undefined]
])("starts %j", ([id, files, machine, expected]) =>
  Effect.map(launch(id, files, machine), (command) => assert.strictEqual(command, expected))
)

it.live("installs a server once with the language's own tool, and reports why that failed", () =>
  Effect.gen(function* () {
    // The failing install comes first, so the launches below also show that a failed attempt
    // doesn't block a later one.
    const failure = yield* Effect.flip(launch("gopls", {}, { programs: { go: "echo no network >&2; exit 1" } }))
    assert.include(String(failure), "no network")
    // Appends to the file, so a second install would leave two lines. The program must be
    // executable, or the next search wouldn't find it.
    const programs = { go: 'echo installed >> "$GOBIN/gopls"; chmod +x "$GOBIN/gopls"' }
    for (const _start of [1, 2])
      assert.strictEqual(yield* launch("gopls", {}, { programs }), 'gopls {"env":{"GOPROXY":"off"}}')
    assert.strictEqual(readFileSync(join(Path.bin, "gopls"), "utf8"), "installed\n")
  }).pipe(Effect.ensuring(Effect.sync(() => rmSync(join(Path.bin, "gopls"), { force: true }))))
)

it.live('passes Java options before "-jar", and removes the server data folder afterwards', () =>
  Effect.gen(function* () {
    // Puts a prepared folder where an earlier download would be, so that the launch has nothing to
    // fetch.
    renameSync(folderWith({ "plugins/org.eclipse.equinox.launcher_1.7.jar": "" }), join(Path.bin, "jdtls"))
    const command = yield* launch("jdtls", {}, { programs: { java: `echo 'openjdk version "21" 2023-09-19' >&2` } })
    // Java hands everything after the jar to the program, so the options must match before "-jar".
    // If the command has another form, the match is null and the destructuring throws.
    const [, data] =
      /^java -D.*=ALL-UNNAMED -jar .*launcher_1\.7\.jar -configuration .*jdtls\/config_\w+ -data (.*)$/.exec(command!)!
    // The scope of the launch has closed by now, and the data folder must have gone with it.
    assert.isFalse(existsSync(data!))
  }).pipe(Effect.ensuring(Effect.sync(() => rmSync(join(Path.bin, "jdtls"), { recursive: true }))))
)

it.live("uses the newest editor extension that contains all files for Razor", () =>
  Effect.gen(function* () {
    const parts = [
      "Microsoft.CodeAnalysis.Razor.Compiler.dll",
      "Microsoft.VisualStudioCode.RazorExtension.dll",
      "Targets/Microsoft.NET.Sdk.Razor.DesignTime.targets"
    ]
    const folder = (version: number) => `ms-dotnettools.csharp-${version}`
    const files = [1, 2, 3].flatMap((version) =>
      parts.map((part) => [`${folder(version)}/.razorExtension/${part}`, ""])
    )
    // Leaves out the last of the nine files, the targets file of version 3. The newest extension
    // is therefore incomplete, and version 2 is the expected choice.
    const extensions = folderWith(Object.fromEntries(files.slice(0, -1)))
    // Has to follow the creation of the files, since adding files changes a folder's modification
    // time.
    for (const version of [1, 2, 3]) utimesSync(join(extensions, folder(version)), version, version)
    vi.stubEnv("VSCODE_EXTENSIONS", extensions)
    assert.include(
      yield* launch("razor", {}, { programs: { "roslyn-language-server": "" } }),
      `--extension ${extensions}/${folder(2)}/`
    )
  })
)

it.effect("disables servers and replaces their commands as configured", () =>
  Effect.gen(function* () {
    const servers = yield* enabledServers(
      { gopls: { disabled: true }, texlab: { command: ["mine"] } },
      { experimentalLspTy: false }
    )
    assert.notIncludeMembers(
      servers.map(({ id }) => id),
      ["gopls"]
    )
    // Finding just one server for ".py" also shows that `ty` is dropped while its flag is off.
    assert.deepStrictEqual(
      servers.filter(({ extensions }) => extensions.includes(".py")).map(({ id }) => id),
      ["pyright"]
    )
    // The entry for texlab sets only a command, so the extensions and the root must still be the
    // built-in ones.
    const { extensions, root } = server("texlab")
    assert.deepInclude(
      servers.find(({ id }) => id === "texlab"),
      { extensions, root }
    )
  })
)
