// Makes the server's release: a bundle that runs beside the packages that carry binaries.

import { copyFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { build } from "rolldown"
import { notePackages } from "#scripts/build/licences.ts"
import { settings } from "#scripts/build/settings.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

const root = join(import.meta.dirname, "../..")
const folder = join(root, "dist")
const program = join(folder, "main.js")

/** Most users have none of these. They stay packages, and are loaded when one is used. */
const lateProviders = [
  /^@ai-sdk\/(?!(anthropic|google|openai|openai-compatible|provider|provider-utils)(\/|$))/,
  /^(@[\w-]+\/)?[\w-]*(ai-sdk|ai-gateway|gitlab-ai)-provider(\/|$)/,
  "@aws-sdk/credential-provider-node"
]

const packages = notePackages("server")
const checks = { configurationFieldConflict: false }

rmSync(join(folder, "bundle"), { recursive: true, force: true })
const { output } = await build({
  cwd: root,
  input: "scripts/build/release/entry.ts",
  platform: "node",
  checks,
  preserveEntrySignatures: "allow-extension",
  external: [
    ...lateProviders,
    /^@npmcli\//,
    "npm-package-arg",
    "semver",
    "@lydell/node-pty",
    "@parcel/watcher",
    "@vscode/ripgrep",
    "tree-sitter-bash",
    "tree-sitter-powershell",
    "web-tree-sitter"
  ],
  // The other build of jsonc-parser finds its own files by a trick that no bundler sees through.
  resolve: { mainFields: ["module", "main"] },
  transform: {
    // An import of nothing but types loads nothing.
    typescript: { onlyRemoveTypeImports: false },
    define: { "import.meta.main": "false", "import.meta.env": "undefined", ...settings }
  },
  // The platform's package passes "ws" on, which would have it loaded at every start. Our sockets import it themselves.
  plugins: [
    { name: "late-sockets", load: (id) => (id.endsWith("NodeWS.js") ? "export let WebSocketServer" : null) },
    packages
  ],
  // Else every module would be compiled at the start, also those that nobody needs.
  optimization: { pifeForModuleWrappers: false },
  output: {
    dir: join(folder, "bundle"),
    entryFileNames: "server-[hash].js",
    // What every start needs is one file; what is imported late is read only then.
    codeSplitting: { groups: [{ name: "core", tags: ["$initial"] }] },
    chunkFileNames: "[name]-[hash].js",
    format: "cjs",
    dynamicImportInCjs: false,
    postBanner: "(function (module, exports, require, __filename, __dirname, releaseImport) {",
    postFooter: "})",
    minify: true,
    // A single other character would double the memory that the text takes.
    charset: "ascii",
    sourcemap: true
  }
})
await build({
  cwd: root,
  input: {
    "codemode-host": "server/codemode/worker/host.ts",
    "codemode-thread": "server/codemode/worker/entry.ts",
    "picture-codec": "server/project/picture-codec.ts"
  },
  platform: "node",
  external: ["sharp"],
  checks,
  plugins: [packages],
  transform: { typescript: { onlyRemoveTypeImports: false } },
  output: {
    dir: join(folder, "bundle"),
    entryFileNames: "[name].mjs",
    chunkFileNames: "codemode-[hash].mjs",
    format: "esm",
    minify: true
  }
})
for (const name of ["main", "server"])
  copyFileSync(join(import.meta.dirname, `release/${name}.cjs`), join(folder, `${name}.js`))
writeFileSync(
  join(folder, "package.json"),
  JSON.stringify({ type: "commonjs", main: "server.js", bundle: output[0].fileName })
)

// Top-level await shows that plugins are really imported: `require` would refuse it.
const plugin = `
  const { sep } = await import("node:path")
  export default { id: "trial", server: () => ({ "tool.execute.after": (_, result) => (result.output = "plugin" + sep) }) }`
const files = { "a.txt": "a", "plugin.mjs": plugin }

// One turn shows that the release works, and leaves compiled what every start needs.
await Effect.gen(function* () {
  const model = yield* startModel
  const server = yield* startServer({ program, model: model.url, files, config: { plugin: ["./plugin.mjs"] } })
  model.say({ call: "read", with: { filePath: "a.txt" } }, "Done.")
  const { info } = yield* Effect.promise(async () => server.prompt(await server.session(), "Read it."))
  if (info.role !== "assistant" || info.finish !== "stop") throw new Error("The release does not answer.")
  if (!model.requests[1]?.body.messages.at(-1).content.startsWith("plugin"))
    throw new Error("The release loads no plugin.")
}).pipe(Effect.scoped, Effect.runPromise)
