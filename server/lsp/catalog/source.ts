// Where to look for a language server's program, and how to install a missing one.

import { join } from "node:path"
import { Effect } from "effect"
import { Npm } from "#server/config/npm/npm.ts"
import { firstOf, type Lookup } from "#server/lsp/catalog/definition.ts"
import { installOnce, installRelease } from "#server/lsp/install/install.ts"
import type { Release } from "#server/lsp/install/release.ts"
import { type Command, type Environment, runProgram } from "#server/lsp/program.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Module } from "#server/runtime/import-module.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { firstProgram, which } from "#server/runtime/process/which.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/** Returns the path of a program. */
export type Source = Lookup<string>

/** Runs the lookup only if the condition returns a value. */
export const onlyIf =
  <A>(condition: Lookup<unknown>, lookup: Lookup<A>): Lookup<A> =>
  (site) =>
    Effect.flatMap(condition(site), (found) => (found === undefined ? Effect.undefined : lookup(site)))

/** Searches the user's PATH, then the folder of programs that the app has installed. */
export const onPath =
  (name: string): Source =>
  () =>
    Effect.sync(() => which(name, commandEnvironment()))

/** Searches "node_modules/.bin" in the root, or with "worktree" also in the folders above it. */
export const inProject =
  (name: string, searchRoot: "root" | "worktree" = "root"): Source =>
  ({ root, instance }) => {
    const stop = searchRoot === "root" ? root : instance.worktree
    const folders = FSUtil.use((fs) => fs.up({ targets: [join("node_modules", ".bin")], start: root, stop }))
    return Effect.map(folders, (all) => firstProgram(all.map((folder) => join(folder, name))))
  }

export const projectModule =
  (specifier: string, base: "root" | "directory" = "directory"): Source =>
  ({ root, instance }) =>
    Effect.sync(() => Module.resolve(specifier, base === "root" ? root : instance.directory))

export const inVirtualEnvironment =
  (name: string): Source =>
  ({ root }) => {
    const active = process.env["VIRTUAL_ENV"]
    const folders = [...(active ? [active] : []), join(root, ".venv"), join(root, "venv")]
    const programs = folders.flatMap((folder) => ["bin", "Scripts"].map((part) => join(folder, part, name)))
    return Effect.sync(() => firstProgram(programs))
  }

const mayDownload: Lookup<true> = () =>
  RuntimeFlags.use(({ disableLspDownload }) => (disableLspDownload ? Effect.undefined : Effect.succeed(true as const)))

/** Installs the package even if downloads are disabled. For servers of a package that the project itself uses. */
export const alwaysFromNpm =
  (name: string, executable?: string): Source =>
  () =>
    Npm.use((npm) => npm.which(name, executable))

/** Searches the PATH, then installs the package. */
export const fromNpm = (executable: string, name = executable) =>
  firstOf(onPath(executable), onlyIf(mayDownload, alwaysFromNpm(name, executable)))

/** Installs the program with the language's own tool if `installed` doesn't find it. */
export function fromTool(installed: Source, command: Command, env?: Environment): Source {
  const install: Source = (site) =>
    installOnce(command.join(" "), installed(site), runProgram(command, { cwd: Path.bin, env, timeout: "10 minutes" }))
  return firstOf(installed, onlyIf(onPath(command[0]!), onlyIf(mayDownload, install)))
}

/**
 * Uses an earlier download, or downloads the release. `requiredProgram` names another one that it can't run without.
 */
export function fromRelease(release: Release, requiredProgram?: string): Source {
  const path = join(Path.bin, release.program)
  const installed: Source = () =>
    FSUtil.use((fs) => Effect.map(fs.existsSafe(path), (exists) => (exists ? path : undefined)))
  const install = onlyIf(mayDownload, (site) => installOnce(release.program, installed(site), installRelease(release)))
  return firstOf(installed, requiredProgram === undefined ? install : onlyIf(onPath(requiredProgram), install))
}
