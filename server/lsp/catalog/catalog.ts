// The built-in language servers.

import { dirname } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { BuiltinServerId } from "#common/records/config/server.ts"
import {
  firstOf,
  type LanguageServerDefinition,
  type Launch,
  type Lookup,
  type RootFinder
} from "#server/lsp/catalog/definition.ts"
import {
  instanceRoot,
  javaRoot,
  kotlinRoot,
  NearestRoot,
  rustRoot,
  StrictNearestRoot
} from "#server/lsp/catalog/root.ts"
import {
  alwaysFromNpm,
  fromNpm,
  fromRelease,
  fromTool,
  inProject,
  inVirtualEnvironment,
  onlyIf,
  onPath,
  projectModule,
  type Source
} from "#server/lsp/catalog/source.ts"
import {
  jdtls,
  oxlint,
  razor,
  roslyn,
  roslynArguments,
  tsserver,
  typescript,
  unpackedClangd,
  xcodeSourceKit
} from "#server/lsp/catalog/special.ts"
import { releases } from "#server/lsp/install/release.ts"
import type { Sign } from "#server/lsp/trust.ts"
import { Path } from "#server/runtime/global.ts"

/**
 * The short form of a built-in server. `catalog` turns the extension text into a list and uses
 * `signsOf` to derive `signs` from `runs`, so a new server needs just these four fields and an id
 * in `BuiltinServerId`.
 */
interface Row {
  /** Separated by spaces. */
  readonly extensions: string
  /**
   * The lookups in `launch` depend on this folder too: `inProject` and `inVirtualEnvironment`
   * search from the root in their site. If a marker is missing from a list, the server can end up
   * in the open folder and overlook a ".venv" beside the project's files.
   */
  readonly root: RootFinder
  /**
   * What makes the server run code from the project. "anything" means that it builds the project, or that its settings
   * can be code.
   */
  readonly runs: "nothing" | "anything" | readonly Sign[]
  /**
   * Filling the table only composes functions. Programs are searched for and installed when this
   * is called with a site, so loading the module does neither.
   */
  readonly launch: Lookup<Launch>
}

/** Looks up the options first, because without them the server is neither installed nor started. */
const start = (
  source: Source,
  args: readonly string[] = [],
  options?: JsonRecord | Lookup<JsonRecord>
): Lookup<Launch> =>
  Effect.fnUntraced(function* (site) {
    const initialization = typeof options === "function" ? yield* options(site) : options
    // Tells two cases apart. Without an `options` argument the server starts without options, but
    // a lookup that finds nothing ends the launch. For example, astro without a `tsserver` in the
    // project stops here, before `fromNpm` could install anything.
    if (options !== undefined && initialization === undefined) return undefined
    // Comes last because a source may download the program. If it finds none, the whole launch is
    // undefined, so that an enclosing `firstOf` or the caller can treat the server as unavailable.
    const program = yield* source(site)
    return program === undefined ? undefined : { command: [program, ...args], initialization }
  })

/** The server needs the TypeScript version that the project has installed. Version 7 has no `tsserver` for it. */
const withTypeScript: Lookup<JsonRecord> = (site) =>
  Effect.map(tsserver(site), (path) => (path === undefined ? undefined : { typescript: { tsdk: dirname(path) } }))

/**
 * Returns an empty record, not undefined, if there is no virtual environment. With undefined,
 * `start` would give up, although pyright and ty can run without a `pythonPath`. In the tests,
 * pyright then starts with "{}".
 */
const withPython: Lookup<JsonRecord> = (site) =>
  Effect.map(inVirtualEnvironment("python")(site), (pythonPath) => (pythonPath === undefined ? {} : { pythonPath }))

/** The server has no defaults for these settings, and checks nothing until the client sends them. */
const eslintSettings = {
  // Checks only languages for which the project has configured a parser. In others, ESLint reports correct code as
  // errors.
  validate: "probe",
  nodePath: null,
  experimental: {},
  problems: {},
  rulesCustomizations: [],
  workingDirectory: { mode: "auto" }
}

/** The assistant can write any address into a list of modules, which would be downloaded from there. */
const goSettings = { env: { GOPROXY: "off" } }

/** The server would download schemas by the names of files. Those that a text names are withheld in the handshake. */
const yamlSettings = { yaml: { schemaStore: { enable: false } } }

const stdio = ["--stdio"]
const scripts = ".ts .tsx .js .jsx .mjs .cjs .mts .cts"
/**
 * Used by both deno and typescript, so that just one of them applies to a script. With
 * "p/deno.json" above the file, deno gets "p" as its root, and typescript returns undefined even
 * if a lock file is nearer. Changing the list for one server alone would let both report on the
 * same file, or neither.
 */
const denoMarkers = ["deno.json", "deno.jsonc"]
/**
 * Lock files mark the root, not "package.json". In a repository with many packages and one lock
 * file at the top, all of them therefore share one root.
 */
const lockFiles = ["package-lock.json", "bun.lockb", "bun.lock", "pnpm-lock.yaml", "yarn.lock"]
/**
 * Has no `exclude` list, so these servers also apply inside a Deno project, unlike typescript.
 */
const packageRoot = NearestRoot(lockFiles)
/**
 * The nearest folder wins, whatever the order of the names. With "p/a/setup.py" and
 * "p/pyproject.toml", a file in "p/a/b" gets "p/a". A marker above the open folder isn't reached,
 * and the open folder is used.
 */
const pythonRoot = NearestRoot([
  "pyproject.toml",
  "pyrightconfig.json",
  "ty.toml",
  "setup.py",
  "setup.cfg",
  "requirements.txt",
  "Pipfile"
])
/**
 * Project files such as ".csproj" don't count as markers, so without one of these two the open
 * folder is the root.
 */
const dotnetRoot = NearestRoot(["global.json", "Directory.Build.props"])

const rows: Readonly<Record<BuiltinServerId, Row>> = {
  deno: {
    extensions: scripts,
    root: StrictNearestRoot(denoMarkers),
    runs: denoMarkers,
    launch: start(onPath("deno"), ["lsp"])
  },
  typescript: {
    extensions: scripts,
    root: NearestRoot(lockFiles, denoMarkers),
    runs: ["node_modules/typescript"],
    launch: typescript
  },
  vue: {
    extensions: ".vue",
    root: packageRoot,
    runs: "anything",
    launch: start(fromNpm("vue-language-server", "@vue/language-server"), stdio, {})
  },
  eslint: {
    extensions: `${scripts} .vue`,
    root: packageRoot,
    runs: ["node_modules/eslint", "eslint.config.*", ".eslintrc*", ["package.json", "eslintConfig"]],
    launch: onlyIf(
      projectModule("eslint/package.json"),
      start(fromNpm("vscode-eslint-language-server", "vscode-langservers-extracted"), stdio, eslintSettings)
    )
  },
  oxlint: {
    extensions: `${scripts} .vue .astro .svelte`,
    root: NearestRoot([".oxlintrc.json", ...lockFiles]),
    runs: ["node_modules/.bin/oxlint", "node_modules/.bin/oxc_language_server", "oxlint.config.*", ".oxlintrc*"],
    launch: oxlint
  },
  biome: {
    extensions: `${scripts} .json .jsonc .vue .astro .svelte .css .graphql .gql`,
    root: NearestRoot(["biome.json", "biome.jsonc", ...lockFiles]),
    runs: ["node_modules/.bin/biome", "node_modules/@biomejs/biome"],
    launch: start(
      firstOf(
        inProject("biome"),
        onPath("biome"),
        onlyIf(projectModule("@biomejs/biome/package.json", "root"), alwaysFromNpm("@biomejs/biome"))
      ),
      ["lsp-proxy", "--stdio"]
    )
  },
  gopls: {
    extensions: ".go",
    root: NearestRoot(["go.work", "go.mod"]),
    runs: "nothing",
    launch: start(
      fromTool(onPath("gopls"), ["go", "install", "golang.org/x/tools/gopls@latest"], { GOBIN: Path.bin }),
      [],
      goSettings
    )
  },
  "ruby-lsp": {
    extensions: ".rb .rake .gemspec .ru",
    root: NearestRoot(["Gemfile"]),
    runs: "anything",
    launch: start(
      firstOf(
        onPath("rubocop"),
        onlyIf(onPath("ruby"), fromTool(onPath("rubocop"), ["gem", "install", "rubocop", "--bindir", Path.bin]))
      ),
      ["--lsp"]
    )
  },
  ty: {
    extensions: ".py .pyi",
    root: pythonRoot,
    runs: [".venv", "venv"],
    launch: start(firstOf(onPath("ty"), inVirtualEnvironment("ty")), ["server"], withPython)
  },
  pyright: {
    extensions: ".py .pyi",
    root: pythonRoot,
    runs: [".venv", "venv"],
    launch: start(fromNpm("pyright-langserver", "pyright"), stdio, withPython)
  },
  "elixir-ls": {
    extensions: ".ex .exs",
    root: NearestRoot(["mix.exs", "mix.lock"]),
    runs: "anything",
    launch: start(firstOf(onPath("elixir-ls"), fromRelease(releases.elixir, "elixir")))
  },
  zls: {
    extensions: ".zig .zon",
    root: NearestRoot(["build.zig"]),
    runs: "anything",
    launch: start(firstOf(onPath("zls"), fromRelease(releases.zls, "zig")))
  },
  csharp: { extensions: ".cs .csx", root: dotnetRoot, runs: "anything", launch: start(roslyn, roslynArguments) },
  razor: { extensions: ".razor .cshtml", root: dotnetRoot, runs: "anything", launch: razor },
  fsharp: {
    extensions: ".fs .fsi .fsx .fsscript",
    root: dotnetRoot,
    runs: "anything",
    launch: start(
      fromTool(onPath("fsautocomplete"), ["dotnet", "tool", "install", "fsautocomplete", "--tool-path", Path.bin])
    )
  },
  "sourcekit-lsp": {
    extensions: ".swift",
    root: NearestRoot(["Package.swift"]),
    runs: "anything",
    launch: start(firstOf(onPath("sourcekit-lsp"), xcodeSourceKit))
  },
  rust: { extensions: ".rs", root: rustRoot, runs: "anything", launch: start(onPath("rust-analyzer")) },
  clangd: {
    extensions: ".c .cpp .cc .cxx .c++ .h .hpp .hh .hxx .h++",
    root: NearestRoot(["compile_commands.json", "compile_flags.txt", ".clangd"]),
    runs: "nothing",
    launch: start(firstOf(onPath("clangd"), unpackedClangd, fromRelease(releases.clangd)), [
      "--background-index",
      "--clang-tidy"
    ])
  },
  svelte: {
    extensions: ".svelte",
    root: packageRoot,
    runs: "anything",
    launch: start(fromNpm("svelteserver", "svelte-language-server"), stdio, {})
  },
  astro: {
    extensions: ".astro",
    root: packageRoot,
    runs: "anything",
    launch: start(fromNpm("astro-ls", "@astrojs/language-server"), stdio, withTypeScript)
  },
  jdtls: { extensions: ".java", root: javaRoot, runs: "anything", launch: jdtls },
  "kotlin-ls": {
    extensions: ".kt .kts",
    root: kotlinRoot,
    runs: "anything",
    launch: start(fromRelease(releases.kotlin), stdio)
  },
  "yaml-ls": {
    extensions: ".yaml .yml",
    root: instanceRoot,
    runs: "nothing",
    launch: start(fromNpm("yaml-language-server"), stdio, yamlSettings)
  },
  "lua-ls": {
    extensions: ".lua",
    root: NearestRoot([".luarc.json", ".luarc.jsonc"]),
    runs: [".luarc.json*"],
    launch: start(firstOf(onPath("lua-language-server"), fromRelease(releases.lua)))
  },
  "php intelephense": {
    extensions: ".php",
    root: NearestRoot(["composer.json", "composer.lock"]),
    runs: "nothing",
    launch: start(fromNpm("intelephense"), stdio, { telemetry: { enabled: false } })
  },
  prisma: {
    extensions: ".prisma",
    root: packageRoot,
    runs: "anything",
    launch: start(onPath("prisma-language-server"), stdio)
  },
  dart: {
    extensions: ".dart",
    root: NearestRoot(["pubspec.yaml"]),
    runs: "anything",
    launch: start(onPath("dart"), ["language-server"])
  },
  "ocaml-lsp": {
    extensions: ".ml .mli",
    root: NearestRoot(["dune-project", "dune-workspace"]),
    runs: "anything",
    launch: start(onPath("ocamllsp"))
  },
  bash: {
    extensions: ".sh .bash .zsh .ksh",
    root: instanceRoot,
    runs: "nothing",
    launch: start(fromNpm("bash-language-server"), ["start"])
  },
  terraform: {
    extensions: ".tf .tfvars",
    root: NearestRoot([".terraform.lock.hcl", "terraform.tfstate"]),
    runs: "anything",
    launch: start(firstOf(onPath("terraform-ls"), fromRelease(releases.terraform)), ["serve"], {
      experimentalFeatures: { prefillRequiredFields: true, validateOnSave: true }
    })
  },
  texlab: {
    extensions: ".tex .latex .bib",
    root: NearestRoot([".latexmkrc", "latexmkrc", ".texlabroot", "texlabroot"]),
    runs: [".latexmkrc", "latexmkrc"],
    launch: start(firstOf(onPath("texlab"), fromRelease(releases.texlab)))
  },
  dockerfile: {
    extensions: ".dockerfile",
    root: instanceRoot,
    runs: "nothing",
    launch: start(fromNpm("docker-langserver", "dockerfile-language-server-nodejs"), stdio)
  },
  gleam: {
    extensions: ".gleam",
    root: NearestRoot(["gleam.toml"]),
    runs: "anything",
    launch: start(onPath("gleam"), ["lsp"])
  },
  "clojure-lsp": {
    extensions: ".clj .cljs .cljc .edn",
    root: NearestRoot(["deps.edn", "project.clj", "shadow-cljs.edn", "bb.edn"]),
    runs: "anything",
    launch: start(onPath("clojure-lsp"))
  },
  nixd: { extensions: ".nix", root: NearestRoot(["flake.nix"]), runs: "anything", launch: start(onPath("nixd")) },
  tinymist: {
    extensions: ".typ .typc",
    root: NearestRoot(["typst.toml"]),
    runs: "nothing",
    launch: start(firstOf(onPath("tinymist"), fromRelease(releases.tinymist)))
  },
  "haskell-language-server": {
    extensions: ".hs .lhs",
    root: NearestRoot(["stack.yaml", "cabal.project", "hie.yaml"]),
    runs: "anything",
    launch: start(onPath("haskell-language-server-wrapper"), ["--lsp"])
  },
  julials: {
    extensions: ".jl",
    root: NearestRoot(["Project.toml", "Manifest.toml"]),
    runs: "anything",
    launch: start(onPath("julia"), [
      "--startup-file=no",
      "--history-file=no",
      "-e",
      "using LanguageServer; runserver()"
    ])
  }
}

/**
 * Derives the files that show that a project can make the server run code. For "anything", each
 * source file of the language is a sign: ".kt .kts" becomes "*.kt" and "*.kts". "nothing" gives an
 * empty list, and an explicit list is passed on unchanged.
 */
function signsOf({ runs, extensions }: Row): readonly Sign[] {
  if (runs === "anything") return extensions.split(" ").map((extension) => `*${extension}`)
  return runs === "nothing" ? [] : runs
}

/**
 * The spread must come first, so that the list of extensions replaces the text. The rust row
 * becomes id "rust", extensions [".rs"] and signs ["*.rs"]. Extensions need exactly one space
 * between them, because a second one would add an empty entry. An empty text wouldn't mean all
 * files either: it splits into a list with one empty string.
 */
export const catalog: readonly LanguageServerDefinition[] = Object.entries(rows).map(([id, row]) => ({
  ...row,
  id,
  extensions: row.extensions.split(" "),
  signs: signsOf(row)
}))
