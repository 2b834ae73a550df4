// The built-in formatters.

import { Effect, type PlatformError } from "effect"
import { isRecord } from "#common/json.ts"
import type { Command, Environment } from "#server/lsp/program.ts"
import type { Sign } from "#server/lsp/trust.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { which } from "#server/runtime/process/which.ts"

export interface FormatterContext {
  readonly fs: FSUtil["Service"]
  readonly experimentalOxfmt: boolean
  /** Finds files with these names in the open folder and above it, up to the worktree's root. Nearest first. */
  readonly findUp: (...names: readonly string[]) => Effect.Effect<readonly string[]>
  /** Returns the executable of an npm package, which is installed if necessary. */
  readonly fromNpm: (name: string) => Effect.Effect<string | undefined>
  /** Returns a command's output, or undefined if it fails. */
  readonly output: (command: Command) => Effect.Effect<string | undefined>
}

/**
 * Returns the command, in which "$FILE" stands for the path, or false if the formatter doesn't apply to this project.
 */
type Rule = (context: FormatterContext) => Effect.Effect<Command | false, PlatformError.PlatformError>

export interface Formatter {
  readonly name: string
  readonly extensions: readonly string[]
  readonly enabled: Rule
  /** Files which mean that the formatter would run code from the project. */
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
  Effect.map(context.fromNpm(name), (program) => program !== undefined && [program, ...args])

const dependencyRule = (name: string, args: Command): Rule =>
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

/** The first formatter that applies to a file is used. */
export const catalog: readonly Formatter[] = [
  {
    name: "prettier",
    extensions: [...web, ".scss", ".less", ".html", ".htm", ".vue", ".yaml", ".yml", ".md", ".mdx"],
    enabled: dependencyRule("prettier", ["--write", "$FILE"]),
    // Its configuration can be code, or name plugins.
    signs: [["package.json", "prettier"], "package.yaml", ".prettierrc*", "prettier.config.*"]
  },
  {
    name: "oxfmt",
    extensions: scripts,
    enabled: (context) =>
      context.experimentalOxfmt ? dependencyRule("oxfmt", ["$FILE"])(context) : Effect.succeed(false),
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
      // There is also a tool for Go with this name.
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
