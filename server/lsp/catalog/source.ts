// The places where a language server is looked for, and the ways in which a missing one is fetched.

import { join } from "node:path"
import { Effect } from "effect"
import { Npm } from "#server/config/npm/npm.ts"
import type { Lookup } from "#server/lsp/catalog/definition.ts"
import { firstOf } from "#server/lsp/catalog/first-of.ts"
import { installOnce, installRelease } from "#server/lsp/install/install.ts"
import type { Release } from "#server/lsp/install/release.ts"
import { type Command, type Environment, runProgram } from "#server/lsp/program.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Module } from "#server/runtime/import-module.ts"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { firstProgram, which } from "#server/runtime/process/which.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/** Gives the path of a program. */
export type Source = Lookup<string>

/** Looks only when the condition has found something. */
export const given =
  <A>(condition: Lookup<unknown>, lookup: Lookup<A>): Lookup<A> =>
  (site) =>
    Effect.flatMap(condition(site), (found) => (found === undefined ? Effect.undefined : lookup(site)))

/** In the user's search path, then among the server's own programs. */
export const onPath =
  (name: string): Source =>
  () =>
    Effect.sync(() => which(name, commandEnvironment()))

/** Among the programs of the packages that the project has installed at the root, or anywhere above it. */
export const inProject =
  (name: string, reach: "root" | "worktree" = "root"): Source =>
  ({ root, instance }) => {
    const stop = reach === "root" ? root : instance.worktree
    const folders = FSUtil.use((fs) => fs.up({ targets: [join("node_modules", ".bin")], start: root, stop }))
    return Effect.map(folders, (all) => firstProgram(all.map((folder) => join(folder, name))))
  }

export const projectModule =
  (specifier: string, from: "root" | "directory" = "directory"): Source =>
  ({ root, instance }) =>
    Effect.sync(() => Module.resolve(specifier, from === "root" ? root : instance.directory))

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

/** For a server that belongs to a package which the project has chosen itself. */
export const alwaysFromNpm =
  (name: string, executable?: string): Source =>
  () =>
    Npm.use((npm) => npm.which(name, executable))

/** On the path under the name of its executable, else from its package. */
export const fromNpm = (executable: string, name = executable) =>
  firstOf(onPath(executable), given(mayDownload, alwaysFromNpm(name, executable)))

/** Installed by the language's own tool when `installed` finds nothing. */
export function fromTool(installed: Source, command: Command, env?: Environment): Source {
  const install: Source = (site) =>
    installOnce(command.join(" "), installed(site), runProgram(command, { cwd: Path.bin, env, timeout: "10 minutes" }))
  return firstOf(installed, given(onPath(command[0]!), given(mayDownload, install)))
}

/** Where an earlier download has put it, else from its publisher. `needs` is a program without which it is of no use. */
export function fromRelease(release: Release, needs?: string): Source {
  const path = join(Path.bin, release.program)
  const installed: Source = () => FSUtil.use((fs) => Effect.map(fs.existsSafe(path), (is) => (is ? path : undefined)))
  const install = given(mayDownload, (site) => installOnce(release.program, installed(site), installRelease(release)))
  return firstOf(installed, needs === undefined ? install : given(onPath(needs), install))
}
