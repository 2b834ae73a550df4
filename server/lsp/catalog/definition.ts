// What has to be known of a language server: for which files it is, in which folder it runs and how it is started.

import type { Effect, Scope } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { Npm } from "#server/config/npm/npm.ts"
import type { Program } from "#server/lsp/brought.ts"
import type { LSPError } from "#server/lsp/error.ts"
import type { Command, Environment } from "#server/lsp/program.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"
import type { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export type Services = FSUtil | Npm | RuntimeFlags

export type Folders = Pick<Instance, "directory" | "worktree">

/** The folder for which one process serves the file; nothing when the server is not for this file. */
export type RootFinder = (file: string, instance: Folders) => Effect.Effect<string | undefined, never, FSUtil>

interface Site {
  readonly root: string
  readonly instance: Folders
}

/** Nothing when it is not to be had here. What it makes in the scope lasts as long as the server. */
export type Lookup<A> = (site: Site) => Effect.Effect<A | undefined, LSPError, Services | Scope.Scope>

export interface Launch {
  readonly command: Command
  readonly env?: Environment | undefined
  readonly initialization?: JsonRecord | undefined
}

export interface LanguageServerDefinition extends Program {
  /** With their dots. A server without any is for every file. */
  readonly extensions: readonly string[]
  readonly root: RootFinder
  /** Finds the server, and installs it where that is allowed. */
  readonly launch: Lookup<Launch>
}
