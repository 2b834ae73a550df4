// Manages the terminals of an open folder. They are closed with it.

import { resolve } from "node:path"
import { Context, Effect, Exit, FiberSet, Layer, Schema, Scope } from "effect"
import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import type { PtyCreateInput, Pty as PtyRecord, PtyUpdateInput } from "#common/records/pty.ts"
import { Config } from "#server/config/config.ts"
import { loadSpawn } from "#server/project/pty/spawn.ts"
import { Terminal } from "#server/project/pty/terminal.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { commandEnvironment, readableGitEnvironment } from "#server/runtime/process/environment.ts"
import { which } from "#server/runtime/process/which.ts"

export class PtyNotFoundError extends Schema.TaggedError<PtyNotFoundError>()("PtyNotFoundError", {
  ptyID: Schema.String,
  message: Schema.String
}) {}

class PtyStartError extends Schema.TaggedError<PtyStartError>()("PtyStartError", {
  message: Schema.String,
  /** Set if the folder to start in is missing. */
  folder: Schema.optionalKey(Schema.String)
}) {}

export class Pty extends Context.Service<
  Pty,
  {
    /** Includes terminals whose program has exited. They stay until they are removed. */
    readonly list: () => Effect.Effect<readonly PtyRecord[]>
    /** Starts the command, or the user's shell by default. */
    readonly create: (input: PtyCreateInput) => Effect.Effect<PtyRecord, PtyStartError>
    readonly get: (ptyID: string) => Effect.Effect<PtyRecord, PtyNotFoundError>
    readonly update: (ptyID: string, input: PtyUpdateInput) => Effect.Effect<PtyRecord, PtyNotFoundError>
    /** Ends the program and its children, and waits until they are gone. */
    readonly remove: (ptyID: string) => Effect.Effect<void, PtyNotFoundError>
    /** Returns the terminal, to read its output and write input. */
    readonly terminal: (ptyID: string) => Effect.Effect<Terminal, PtyNotFoundError>
  }
>()("@kestrune/Pty") {
  static readonly layer = Layer.effect(Pty, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Pty,
    layer: Pty.layer,
    dependencies: [Config.node, EventV2Bridge.node]
  })
}

function* make() {
  const config = yield* Config
  const events = yield* EventV2Bridge
  const state = yield* perInstance(Effect.gen(makeState))

  const find = Effect.fnUntraced(function* (ptyID: string) {
    const entry = (yield* state).entries.get(ptyID)
    return entry ?? (yield* new PtyNotFoundError({ ptyID, message: `PTY session not found: ${ptyID}` }))
  })

  const launchOf = Effect.fnUntraced(function* (input: PtyCreateInput) {
    const cwd = resolve((yield* currentInstance).directory, input.cwd ?? "")
    const command = input.command || Shell.preferred((yield* config.get()).shell)
    const env = { ...terminalEnvironment(), ...input.env }
    // Otherwise, the child process would print these errors and exit after it was reported as running.
    if (!(yield* Effect.promise(() => isDirectory(cwd)))) {
      return yield* new PtyStartError({ folder: cwd, message: `No such folder: ${cwd}` })
    }
    if (which(/[/\\]/.test(command) ? resolve(cwd, command) : command, env) === undefined) {
      return yield* new PtyStartError({ message: `No such program: ${command}` })
    }
    return { command, args: input.args ?? [], cwd, env }
  })

  const create = Effect.fn("Pty.create")(function* (input: PtyCreateInput) {
    const { env, ...launch } = yield* launchOf(input)
    const { entries, run, scope: parentScope } = yield* state
    const spawn = yield* Effect.promise(() => loadSpawn())
    const id = generateID("pty")
    const record = { id, title: input.title ?? `Terminal ${id.slice(-4)}`, ...launch }
    const terminal = yield* Effect.try({
      try: () =>
        new Terminal(record, {
          spawn,
          env,
          onExit: (exitCode) => run(events.publish(Event.PtyExited, { id, exitCode })),
          onSubscriberFailure: (error) => run(Effect.logWarning("a terminal's subscriber has failed", { id, error }))
        }),
      catch: (error) => new PtyStartError({ message: `The terminal could not be opened: ${errorMessage(error)}` })
    })

    const scope = yield* Scope.fork(parentScope)
    entries.set(id, { terminal, scope })
    const { info } = terminal
    yield* events.publish(Event.PtyCreated, { info })
    // A process that can't be killed, for instance because a network drive hangs, must not keep the folder from
    // closing.
    const stop = Effect.interruptible(Effect.promise(() => terminal.stop()))
    yield* Scope.addFinalizer(scope, Effect.timeoutOption(stop, "3 seconds"))
    return info
  }, Effect.uninterruptible)

  const update = Effect.fn("Pty.update")(function* (ptyID: string, { title, size }: PtyUpdateInput) {
    const { terminal } = yield* find(ptyID)
    if (title !== undefined) terminal.info = { ...terminal.info, title }
    if (size !== undefined) terminal.resize(size)
    yield* events.publish(Event.PtyUpdated, { info: terminal.info })
    return terminal.info
  })

  const remove = Effect.fn("Pty.remove")(function* (ptyID: string) {
    const { scope } = yield* find(ptyID)
    const { entries } = yield* state
    entries.delete(ptyID)
    yield* Scope.close(scope, Exit.void)
    yield* events.publish(Event.PtyDeleted, { id: ptyID })
  }, Effect.uninterruptible)

  return Pty.of({
    list: () => Effect.map(state, ({ entries }) => [...entries.values()].map(({ terminal }) => terminal.info)),
    create,
    get: (ptyID) => Effect.map(find(ptyID), ({ terminal }) => terminal.info),
    update,
    remove,
    terminal: (ptyID) => Effect.map(find(ptyID), ({ terminal }) => terminal)
  })
}

function* makeState() {
  const run = yield* FiberSet.makeRuntime<never>()
  // Terminals are closed in parallel, while their events can still be published.
  const scope = yield* Scope.fork(yield* Effect.scope, "parallel")
  return { run, scope, entries: new Map<string, { readonly terminal: Terminal; readonly scope: Scope.Closeable }>() }
}

function terminalEnvironment(): NodeJS.ProcessEnv {
  // These variables describe the terminal in which the server was started.
  const { COLUMNS, LINES, TMUX, TMUX_PANE, STY, TERMCAP, ...environment } = commandEnvironment()
  return { ...readableGitEnvironment, ...environment, TERM: "xterm-256color" }
}
