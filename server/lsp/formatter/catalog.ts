// The formatters that are known without any configuration.

import { Effect, type PlatformError } from "effect"
import { isRecord } from "#common/json.ts"
import type { Sign } from "#server/lsp/brought.ts"
import type { Command, Environment } from "#server/lsp/program.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { which } from "#server/runtime/process/which.ts"

export interface FormatterContext {
  readonly fs: FSUtil["Service"]
  readonly experimentalOxfmt: boolean
  /** The files of these names from the open folder up to the root of its working tree, nearest first. */
  readonly findUp: (...names: readonly string[]) => Effect.Effect<readonly string[]>
  /** The executable of a published package, fetched when needed. */
  readonly published: (name: string) => Effect.Effect<string | undefined>
  /** What a command prints; nothing when it fails. */
  readonly output: (command: Command) => Effect.Effect<string | undefined>
}

/** The command line, in which "$FILE" stands for the file; false when the formatter does not apply. */
type Rule = (context: FormatterContext) => Effect.Effect<Command | false, PlatformError.PlatformError>

export interface Formatter {
  readonly name: string
  readonly extensions: readonly string[]
  readonly enabled: Rule
  /** By what a project has it run code of its own. */
  readonly signs: readonly Sign[]
  readonly environment?: Environment | undefined
}

const onPath = (name: string) => which(name, commandEnvironment())

const isListed = Effect.fnUntraced(function* (
  { fs, findUp }: FormatterContext,
  manifest: string,
  sections: readonly string[],
  name: string
) {
  for (const path of yield* findUp(manifest)) {
    const content = yield* fs.readJson(path)
    const lists = isRecord(content) ? sections.map((section) => content[section]) : []
    if (lists.some((list) => isRecord(list) && list[name])) return true
  }
  return false
})

const fromPackage = (context: FormatterContext, name: string, args: Command) =>
  Effect.map(context.published(name), (program) => program !== undefined && [program, ...args])

const dependency = (name: string, args: Command): Rule =>
  Effect.fnUntraced(function* (context) {
    const isUsed = yield* isListed(context, "package.json", ["dependencies", "devDependencies"], name)
    return isUsed && (yield* fromPackage(context, name, args))
  })

const ruff: Rule = Effect.fnUntraced(function* ({ fs, findUp }) {
  const command = ["ruff", "format", "$FILE"]
  if (onPath("ruff") === undefined) return false
  if ((yield* findUp("ruff.toml", ".ruff.toml")).length > 0) return command
  for (const name of ["pyproject.toml", "requirements.txt", "Pipfile"]) {
    const [nearest] = yield* findUp(name)
    if (nearest !== undefined && (yield* fs.readFileString(nearest)).includes("ruff")) return command
  }
  return false
})

const scripts = [".js", ".jsx", ".mjs", ".cjs", ".ts", ".tsx", ".mts", ".cts"]
const web = [...scripts, ".json", ".jsonc", ".css", ".graphql", ".gql"]
const python = [".py", ".pyi"]

/** The first that applies to a file formats it. */
export const catalog: readonly Formatter[] = [
  {
    name: "prettier",
    extensions: [...web, ".scss", ".less", ".html", ".htm", ".vue", ".yaml", ".yml", ".md", ".mdx"],
    enabled: dependency("prettier", ["--write", "$FILE"]),
    // Its settings name plugins, or are programs themselves.
    signs: [["package.json", "prettier"], "package.yaml", ".prettierrc*", "prettier.config.*"]
  },
  {
    name: "oxfmt",
    extensions: scripts,
    enabled: (context) => (context.experimentalOxfmt ? dependency("oxfmt", ["$FILE"])(context) : Effect.succeed(false)),
    signs: [["package.json", "oxfmt"], ".oxfmtrc*", "oxfmt.config.*"]
  },
  {
    name: "biome",
    extensions: web,
    enabled: Effect.fnUntraced(function* (context) {
      const isUsed = (yield* context.findUp("biome.json", "biome.jsonc")).length > 0
      return isUsed && (yield* fromPackage(context, "@biomejs/biome", ["format", "--write", "$FILE"]))
    }),
    signs: []
  },
  { name: "ruff", extensions: python, enabled: ruff, signs: [] },
  {
    name: "uvformat",
    extensions: python,
    enabled: Effect.fnUntraced(function* (context) {
      const uv = onPath("uv")
      if (uv === undefined || (yield* ruff(context))) return false
      return (yield* context.output([uv, "format", "--help"])) !== undefined && [uv, "format", "--", "$FILE"]
    }),
    signs: []
  },
  {
    name: "rlang",
    extensions: [".R", ".r"],
    enabled: Effect.fnUntraced(function* ({ output }) {
      const air = onPath("air")
      if (air === undefined) return false
      // A tool for Go has the same name.
      const [title = ""] = (yield* output([air, "--help"]))?.split("\n") ?? []
      return title.includes("R language") && title.includes("formatter") && [air, "format", "$FILE"]
    }),
    signs: []
  },
  {
    name: "pint",
    extensions: [".php"],
    enabled: Effect.fnUntraced(function* (context) {
      const isUsed = yield* isListed(context, "composer.json", ["require", "require-dev"], "laravel/pint")
      return isUsed && ["./vendor/bin/pint", "$FILE"]
    }),
    signs: [["composer.json", "laravel/pint"]]
  }
]
