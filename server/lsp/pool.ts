// The language servers of one open folder. Each is started when a file first needs it.

import { extname, relative } from "node:path"
import { Cause, Effect, FiberSet, Latch } from "effect"
import { Event } from "#common/records/event.ts"
import type { LspStatus } from "#common/records/lsp.ts"
import type { LanguageServerDefinition, Services } from "#server/lsp/catalog/definition.ts"
import { enabledServers, type LspSetting } from "#server/lsp/catalog/enabled.ts"
import type { LSPClient } from "#server/lsp/client/client.ts"
import { makeTrustCheck, withoutFolderModules } from "#server/lsp/trust.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { containsPath, currentInstance } from "#server/runtime/instance/instance.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export interface Pool {
  /** Returns the running and starting servers for a file, after starting those that are missing. */
  readonly servers: (file: string) => Effect.Effect<readonly Run[]>
  readonly clients: () => readonly LSPClient[]
  readonly status: () => readonly LspStatus[]
}

/** One run of a server for one root folder. */
export interface Run {
  readonly id: string
  readonly root: string
  readonly startedAt: number
  readonly isRestart: boolean
  /** Opens when the start has succeeded or failed. */
  readonly settled: Latch.Latch
  /** "absent" is not an error: the server isn't installed and can't be, or doesn't apply to this project. */
  state: "starting" | "running" | "absent" | "failed" | "died"
  client: LSPClient | undefined
}

const isAlive = ({ state }: Run) => state === "starting" || state === "running"

export const makePool = Effect.fnUntraced(function* (setting: LspSetting) {
  const events = yield* EventV2Bridge
  const instance = yield* currentInstance
  const services = yield* Effect.context<Services>()
  const definitions = yield* enabledServers(setting, yield* RuntimeFlags)
  const mayRun = yield* makeTrustCheck("lsp", definitions)
  // Closing the folder interrupts all runs at once, including starts, and each ends its own process.
  const fork = yield* FiberSet.makeRuntime<Services, void, never>()
  const runs = new Map<string, Run>()

  const setState = (run: Run, state: Run["state"], client?: LSPClient) =>
    Effect.suspend(() => {
      Object.assign(run, { state, client })
      run.settled.openUnsafe()
      return state === "absent" ? Effect.void : Effect.asVoid(events.publish(Event.LspUpdated, {}))
    })

  const runServer = (run: Run, { id, launch }: LanguageServerDefinition) =>
    Effect.gen(function* () {
      // Not reported to the user, who may never have heard of this server and can't fix a missing network.
      const found = yield* Effect.catch(launch({ root: run.root, instance }), ({ message }) =>
        Effect.as(Effect.logWarning("language server not available", { serverID: id, error: message }), undefined)
      )
      if (found === undefined) return yield* setState(run, "absent")
      const { LSPClient } = yield* Effect.promise(() => import("#server/lsp/client/client.ts"))
      const command = yield* withoutFolderModules(found.command, run.root)
      const client = yield* LSPClient.create(id, run.root, { ...found, command })
      yield* setState(run, "running", client)
      yield* client.failWhenLost
    }).pipe(
      Effect.catchCause((cause) =>
        Effect.gen(function* () {
          const state = run.state === "running" ? "died" : "failed"
          const error = errorMessage(Cause.squash(cause))
          yield* Effect.logWarning(`language server ${state}`, { serverID: id, root: run.root, error })
          yield* setState(run, state)
        })
      ),
      Effect.scoped
    )

  /** Looks up and registers the run in one synchronous step, so that concurrent callers share one start. */
  const ensureRun = (definition: LanguageServerDefinition, root: string) => {
    const { id } = definition
    const key = `${root}\0${id}`
    const known = runs.get(key)
    // A server that has crashed is restarted once. One that failed to start is not.
    if (known !== undefined && (known.state !== "died" || known.isRestart)) return known
    const run: Run = {
      id,
      root,
      startedAt: Date.now(),
      isRestart: known !== undefined,
      settled: Latch.makeUnsafe(),
      state: "starting",
      client: undefined
    }
    runs.set(key, run)
    fork(runServer(run, definition)).addObserver(() => run.settled.openUnsafe())
    return run
  }

  const pool: Pool = {
    servers: Effect.fnUntraced(function* (file) {
      if (!containsPath(file, instance)) return []
      const found: Run[] = []
      for (const definition of definitions) {
        const { extensions } = definition
        if (extensions.length > 0 && !extensions.includes(extname(file))) continue
        const root = yield* definition.root(file, instance)
        if (root !== undefined && (yield* mayRun(definition, file))) found.push(ensureRun(definition, root))
      }
      return found.filter(isAlive)
    }, Effect.provideContext(services)),
    clients: () => [...runs.values()].flatMap(({ client }) => client ?? []),
    status: () =>
      [...runs.values()]
        .filter(({ state }) => state !== "starting" && state !== "absent")
        .map(({ id, root, state }) => ({
          id,
          name: id,
          root: relative(instance.directory, root),
          status: state === "running" ? "connected" : "error"
        }))
  }
  return pool
})
