// Describes a language server: its files, the folder it runs in, and how to start it.

import { Effect, type Scope } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { Npm } from "#server/config/npm/npm.ts"
import type { LSPError } from "#server/lsp/error.ts"
import type { Command, Environment } from "#server/lsp/program.ts"
import type { Program } from "#server/lsp/trust.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"
import type { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export type Services = FSUtil | Npm | RuntimeFlags

export type Folders = Pick<Instance, "directory" | "worktree">

/** Returns the folder to run the server in for this file, or undefined if the server doesn't apply to it. */
export type RootFinder = (file: string, instance: Folders) => Effect.Effect<string | undefined, never, FSUtil>

interface Site {
  readonly root: string
  readonly instance: Folders
}

/** Returns undefined if it isn't available. Resources that it adds to the scope live as long as the server. */
export type Lookup<A> = (site: Site) => Effect.Effect<A | undefined, LSPError, Services | Scope.Scope>

export interface Launch {
  readonly command: Command
  readonly env?: Environment | undefined
  readonly initialization?: JsonRecord | undefined
}

export interface LanguageServerDefinition extends Program {
  /** With the dot. An empty list means all files. */
  readonly extensions: readonly string[]
  readonly root: RootFinder
  /** Finds the server, and installs it if that is allowed. */
  readonly launch: Lookup<Launch>
}

/** Tries the searches in order, and returns the first result that isn't undefined. */
export const firstOf =
  <Input extends readonly unknown[], A, E, R>(
    ...searches: readonly ((...input: Input) => Effect.Effect<A | undefined, E, R>)[]
  ) =>
  (...input: Input) =>
    Effect.gen(function* () {
      for (const search of searches) {
        const found = yield* search(...input)
        if (found !== undefined) return found
      }
      return undefined
    })
