// Language servers that need more than a program and its arguments.

import { mkdtemp } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import { firstOf, type Launch, type Lookup } from "#server/lsp/catalog/definition.ts"
import {
  alwaysFromNpm,
  fromRelease,
  fromTool,
  inProject,
  onPath,
  projectModule,
  type Source
} from "#server/lsp/catalog/source.ts"
import { releases } from "#server/lsp/install/release.ts"
import { probe } from "#server/lsp/program.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { firstProgram } from "#server/runtime/process/which.ts"

/**
 * Works out how to start language servers whose command depends on what is installed. Sources
 * yield the path of a program or file, and the lookups turn such paths into a command, sometimes
 * with initialization options. When a needed part is not found the result is undefined, not a
 * failure, so later steps are skipped. A folder that can't be listed counts as empty for the same
 * reason. The Razor lookup builds on the Roslyn one, and the Java lookup also creates a folder
 * that lives as long as its scope.
 */
const namesIn = (folder: string) => FSUtil.use((fs) => Effect.orElseSucceed(fs.readDirectory(folder), () => []))

export const tsserver = projectModule("typescript/lib/tsserver.js")

/** From version 7 on, the project's compiler is a language server itself, and has no `tsserver` for the separate one. */
export const typescript: Lookup<Launch> = Effect.fnUntraced(function* (site) {
  const path = yield* tsserver(site)
  if (path !== undefined) {
    const server = yield* alwaysFromNpm("typescript-language-server")(site)
    // The separate server is told to use the project's own `tsserver`. If that server is
    // unavailable, the lookup ends here and doesn't try the compiler.
    return server === undefined ? undefined : { command: [server, "--stdio"], initialization: { tsserver: { path } } }
  }
  // The manifest serves to locate the package: `/p/node_modules/typescript/package.json` leads to
  // `/p/node_modules/typescript/bin/tsc`.
  const manifest = yield* projectModule("typescript/package.json")(site)
  return manifest === undefined ? undefined : { command: [join(dirname(manifest), "bin/tsc"), "--lsp", "--stdio"] }
})

/** Newer versions of oxlint contain the language server. Older ones have a separate program for it. */
export const oxlint: Lookup<Launch> = Effect.fnUntraced(function* (site) {
  const find = (name: string) => firstOf(inProject(name, "worktree"), onPath(name))(site)
  const oxlintPath = yield* find("oxlint")
  // The help text decides, not a version number. A probe without a result counts as no support,
  // and the search goes on to the separate program.
  if (oxlintPath !== undefined && (yield* probe([oxlintPath, "--help"]))?.stdout.includes("--lsp"))
    return { command: [oxlintPath, "--lsp"] }
  const server = yield* find("oxc_language_server")
  return server === undefined ? undefined : { command: [server] }
})

/**
 * The output ends with a line break, hence the trim. `||` also turns blank output into undefined,
 * where `??` would pass on an empty path.
 */
export const xcodeSourceKit: Source = () =>
  Effect.map(probe(["xcrun", "--find", "sourcekit-lsp"]), (output) => output?.stdout.trim() || undefined)

/** Finds an unpacked release of clangd whose symbolic link is missing. */
export const unpackedClangd: Source = Effect.fnUntraced(function* () {
  const folders = (yield* namesIn(Path.bin)).filter((name) => name.startsWith("clangd_"))
  return firstProgram(folders.map((name) => join(Path.bin, name, "bin", "clangd")))
})

/**
 * `dotnet tool install --global` puts programs in this folder, which need not be on the PATH. An
 * empty `DOTNET_CLI_HOME` counts as unset.
 */
const globalDotnetTool =
  (name: string): Source =>
  () =>
    Effect.sync(() => firstProgram([join(process.env["DOTNET_CLI_HOME"] || Path.home, ".dotnet", "tools", name)]))

const roslynName = "roslyn-language-server"
export const roslynArguments = ["--stdio", "--autoLoadProjects"]
export const roslyn = fromTool(firstOf(onPath(roslynName), globalDotnetTool(roslynName)), [
  "dotnet",
  "tool",
  "install",
  "--global",
  roslynName,
  "--prerelease"
])

export const razor: Lookup<Launch> = Effect.fnUntraced(function* (site) {
  const razorFiles = yield* findVscodeRazorExtension
  // Roslyn is looked up only once the Razor files are found, because that lookup may involve an
  // installation.
  const server = razorFiles && (yield* roslyn(site))
  if (razorFiles === undefined || server === undefined) return undefined
  const { compiler, targets, extension } = razorFiles
  const razorArguments = [
    `--razorSourceGenerator=${compiler}`,
    `--razorDesignTimePath=${targets}`,
    "--extension",
    extension
  ]
  return { command: [server, ...roslynArguments, ...razorArguments] }
})

/** The Razor files are published only as part of the editor's C# extension. */
const findVscodeRazorExtension = Effect.gen(function* () {
  const fs = yield* FSUtil
  const editors = [".vscode", ".vscode-insiders", ".vscode-server", ".vscode-server-insiders"]
  const extensionsFolder = process.env["VSCODE_EXTENSIONS"]
  // The set drops a configured folder that repeats a default one, and keeps the configured folder
  // first.
  for (const folder of new Set([
    ...(extensionsFolder ? [extensionsFolder] : []),
    ...editors.map((name) => join(Path.home, name, "extensions"))
  ])) {
    const versions = []
    for (const name of yield* namesIn(folder)) {
      if (!name.startsWith("ms-dotnettools.csharp-")) continue
      // A version whose time can't be read gets 0 and so sorts last.
      const { modifiedMs } = yield* Effect.orElseSucceed(fs.stat(join(folder, name)), () => ({ modifiedMs: 0 }))
      versions.push({ path: join(folder, name, ".razorExtension"), modifiedMs })
    }
    // Newest first, but within one folder: a complete version in an earlier folder wins over a
    // newer one in a later folder.
    for (const { path } of versions.toSorted((one, other) => other.modifiedMs - one.modifiedMs)) {
      const files = {
        compiler: join(path, "Microsoft.CodeAnalysis.Razor.Compiler.dll"),
        targets: join(path, "Targets", "Microsoft.NET.Sdk.Razor.DesignTime.targets"),
        extension: join(path, "Microsoft.VisualStudioCode.RazorExtension.dll")
      }
      // All three files must exist. A partly unpacked version is passed over for the next older
      // one.
      if (!(yield* Effect.forEach(Object.values(files), fs.existsSafe)).includes(false)) return files
    }
  }
  return undefined
})

/** Java reads its own options only before "-jar". */
const javaOptions = [
  "-Declipse.application=org.eclipse.jdt.ls.core.id1",
  "-Dosgi.bundles.defaultStartLevel=4",
  "-Declipse.product=org.eclipse.jdt.ls.core.product",
  "-Dlog.level=ALL",
  "--add-modules=ALL-SYSTEM",
  "--add-opens=java.base/java.util=ALL-UNNAMED",
  "--add-opens=java.base/java.lang=ALL-UNNAMED"
]
const javaConfigurations: Partial<Record<NodeJS.Platform, string>> = { darwin: "config_mac", win32: "config_win" }

export const jdtls: Lookup<Launch> = Effect.fnUntraced(function* (site) {
  const fs = yield* FSUtil
  const java = yield* onPath("java")(site)
  if (java === undefined) return undefined
  // Java prints its version to stderr. `version "21.0.2"` gives 21, the old style `version
  // "1.8.0"` gives 1, and no match gives 0; the last two are rejected below.
  const [, major = 0] = /version "(\d+)/.exec((yield* probe([java, "-version"]))?.stderr ?? "") ?? []
  const plugins = Number(major) < 21 ? undefined : yield* fromRelease(releases.jdtls)(site)
  if (plugins === undefined) return undefined
  // The file name contains a version, so it is matched by pattern. The underscore right after
  // `launcher` excludes platform-specific jars such as `org.eclipse.equinox.launcher.gtk…`.
  const launcher = (yield* namesIn(plugins)).find((name) => /^org\.eclipse\.equinox\.launcher_.*\.jar$/.test(name))
  if (launcher === undefined) return undefined

  const configuration = join(plugins, "..", javaConfigurations[process.platform] ?? "config_linux")
  // `mkdtemp` adds a random suffix, so servers running at once don't share a data folder. Created
  // after the checks above, so that an early return leaves nothing behind. Closing the scope
  // removes it, and a failed removal is merely logged.
  const data = yield* Effect.acquireRelease(
    Effect.promise(() => mkdtemp(join(Path.tmp, "kestrune-jdtls-data"))),
    (folder) => Effect.ignore(fs.remove(folder, { recursive: true }), { log: "Warn" })
  )
  return {
    command: [java, ...javaOptions, "-jar", join(plugins, launcher), "-configuration", configuration, "-data", data]
  }
})
