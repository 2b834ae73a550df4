// Finds out how the running server was installed.

import { join } from "node:path"
import { Effect } from "effect"
import type { ServerRelease } from "#common/release.ts"
import { runCommand } from "#server/config/installation/run.ts"
import { realPath } from "#server/runtime/file/real-path.ts"

export type InstallationMethod = "curl" | "unknown" | (typeof managers)[number]["name"]

export const packageName = "kestrune-ai"
/** Also the name of its Homebrew formula, its Scoop manifest and its repository. */
export const programName = "kestrune"

/** Package managers, with the command that lists their installed packages. */
const managers = [
  { name: "npm", args: ["list", "-g", "--depth=0"], installed: packageName },
  { name: "yarn", args: ["global", "list"], installed: packageName },
  { name: "pnpm", args: ["list", "-g", "--depth=0"], installed: packageName },
  { name: "bun", args: ["pm", "ls", "-g"], installed: packageName },
  { name: "brew", args: ["list", "--formula", programName], installed: programName },
  { name: "scoop", args: ["list", programName], installed: programName },
  { name: "choco", args: ["list", "--limit-output", programName], installed: programName }
] as const

export const findMethod = Effect.fnUntraced(function* (programPath: string) {
  // A package manager may put links to its programs in the folder of the install script.
  const program = yield* Effect.promise(() => realPath(programPath).catch(() => programPath))
  // The install script uses these folders.
  if ([".kestrune", ".local"].some((folder) => program.includes(join(folder, "bin")))) return "curl"
  for (const { name, args, installed } of sortByLikelihood(program)) {
    if ((yield* runCommand([name, ...args])).stdout.includes(installed)) return name
  }
  return "unknown"
})

/** Sorts package managers whose name occurs in the path of the program to the front. */
function sortByLikelihood(program: string) {
  const path = program.toLowerCase()
  return [...managers].sort((one, other) => Number(path.includes(other.name)) - Number(path.includes(one.name)))
}

/** Returns the name of the installed formula: Homebrew's own, or that of the project's tap. */
export const findFormula = Effect.fnUntraced(function* ({ organisation }: ServerRelease) {
  const tapFormula = `${organisation}/tap/${programName}`
  return (yield* runCommand(["brew", "list", "--formula", tapFormula])).stdout.includes(programName)
    ? tapFormula
    : programName
})
