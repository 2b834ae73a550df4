// Builds the server's release: a bundle that needs only the packages with native binaries beside it.

import { copyFileSync, cpSync, globSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { build } from "rolldown"
import { recordPackages } from "#scripts/build/licences.ts"
import { removeOldFiles } from "#scripts/build/old-files.ts"
import { settings } from "#scripts/build/settings.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

const root = join(import.meta.dirname, "../..")
const folder = join(root, "dist")
const program = join(folder, "main.js")

/** Providers that few users need. They stay packages, and are loaded on first use. */
const lateProviders = [
  /^@ai-sdk\/(?!(anthropic|google|openai|openai-compatible|provider|provider-utils)(\/|$))/,
  /^(@[\w-]+\/)?[\w-]*(ai-sdk|ai-gateway|gitlab-ai)-provider(\/|$)/,
  "@aws-sdk/credential-provider-node"
]

const packages = recordPackages("server")
const checks = { configurationFieldConflict: false }

const startedAt = Date.now()
// The trial run writes them anew.
for (const cache of globSync(join(folder, "bundle/*.cache"))) rmSync(cache)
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
  // The default build of jsonc-parser loads its own files in a way that bundlers can't follow.
  resolve: { mainFields: ["module", "main"] },
  transform: {
    // Removes imports that are used only as types.
    typescript: { onlyRemoveTypeImports: false },
    define: { "import.meta.main": "false", "import.meta.env": "undefined", ...settings }
  },
  // The package of the platform re-exports "ws", which would load it at every start. Our own sockets import it
  // directly.
  plugins: [
    { name: "late-sockets", load: (id) => (id.endsWith("NodeWS.js") ? "export let WebSocketServer" : null) },
    packages
  ],
  // Otherwise V8 would compile every module at the start, even unused ones.
  optimization: { pifeForModuleWrappers: false },
  output: {
    dir: join(folder, "bundle"),
    entryFileNames: "server-[hash].js",
    // One file contains everything that each start needs. Dynamic imports are read only when they run.
    codeSplitting: {
      groups: [
        // Runs before the rest is even read: starting a process costs more once the server needs more memory.
        { name: "early", test: /early-shell\.ts$/, priority: 1 },
        { name: "core", tags: ["$initial"] }
      ]
    },
    chunkFileNames: "[name]-[hash].js",
    format: "cjs",
    dynamicImportInCjs: false,
    postBanner: "(function (module, exports, require, __filename, __dirname, releaseImport) {",
    postFooter: "})",
    minify: true,
    charset: "ascii",
    sourcemap: true
  }
})
// A single character outside of Latin-1 would double the memory for the text. Rolldown escapes them, except in
// `String.raw`.
for (const chunk of output) {
  const foreign = chunk.type === "chunk" && /.{0,40}[^\0-\xff]/.exec(chunk.code)
  if (foreign) throw new Error(`Write the last character of this text as an escape: ${foreign[0]}`)
}
await build({
  cwd: root,
  input: {
    "codemode-host": "server/codemode/worker/host.ts",
    "codemode-thread": "server/codemode/worker/entry.ts",
    "document-worker": "server/project/document/worker.ts",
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
    chunkFileNames: "helper-[hash].mjs",
    format: "esm",
    minify: true
  }
})
// Without the character maps, the text of most Chinese PDF files would be empty.
cpSync(join(root, "node_modules/pdfjs-dist/cmaps"), join(folder, "bundle/cmaps"), { recursive: true })
for (const name of ["main", "server"])
  copyFileSync(join(import.meta.dirname, `release/${name}.cjs`), join(folder, `${name}.js`))
const early = output.find(({ name }) => name === "early")!.fileName
writeFileSync(
  join(folder, "package.json"),
  JSON.stringify({ type: "commonjs", main: "server.js", early, bundle: output[0].fileName })
)

// Uses top-level await, which fails unless plugins are really loaded with `import`.
const plugin = `
  const { sep } = await import("node:path")
  export default { id: "trial", server: () => ({ "tool.execute.after": (_, result) => (result.output = "plugin" + sep) }) }`
/** V8 keeps the code of functions that are called often, so a single step would not be enough. */
const notes = Array.from({ length: 20 }, (_, index) => `${index}.txt`)
const files = { ...Object.fromEntries(notes.map((name) => [name, name])), "plugin.mjs": plugin }

// Runs one turn, which tests the release and fills the cache of compiled code.
await Effect.gen(function* () {
  const model = yield* startModel
  const server = yield* startServer({ program, model: model.url, files, config: { plugin: ["./plugin.mjs"] } })
  model.say(...notes.map((filePath) => ({ call: "read", with: { filePath } })), "Done.")
  const { info } = yield* Effect.promise(async () => server.prompt(await server.session(), "Read them."))
  if (info.role !== "assistant" || info.finish !== "stop") throw new Error("The release does not answer.")
  if (!model.requests[1]?.body.messages.at(-1).content.startsWith("plugin"))
    throw new Error("The release loads no plugin.")
}).pipe(Effect.scoped, Effect.runPromise)
removeOldFiles(join(folder, "bundle"), startedAt)
