// An instance on a machine whose PATH contains only the programs that a test defines.

import { chmodSync, readFileSync } from "node:fs"
import { delimiter, join } from "node:path"
import { Effect, Layer, References } from "effect"
import { vi } from "vitest"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Config } from "#server/config/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { isAlive } from "#server/runtime/process/tree.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { instanceIn } from "#test/instance.ts"
import { skipWithout } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

export interface Machine {
  readonly directory: string
  readonly config?: ConfigInfo
  readonly flags?: Partial<RuntimeFlags["Service"]>
  /** Shell scripts by program name. */
  readonly programs?: Readonly<Record<string, string>>
  /** The executables that the registry offers, by package. "stalled" never answers. */
  readonly packages?: Readonly<Record<string, string>> | "stalled"
  /** Receives the types of the published events. */
  readonly events?: string[]
}

/** Contains `taskkill`, which ends processes on Windows. */
const systemFolder = process.platform === "win32" ? [join(process.env["SystemRoot"]!, "System32")] : []

export const onMachine =
  <Provides>(
    node: LayerNode<Provides>,
    { directory, config = {}, flags, programs = {}, packages = {}, events }: Machine
  ) =>
  <A, E>(operation: Effect.Effect<A, E, Provides>) => {
    const scripts = Object.entries(programs).map(([name, script]) => [
      name,
      `#!/bin/sh\nPATH=/usr/bin:/bin\n${script}\n`
    ])
    if (scripts.length > 0) skipWithout("a Unix shell")
    const bin = folderWith(Object.fromEntries(scripts))
    for (const name of Object.keys(programs)) chmodSync(join(bin, name), 0o755)

    const services = LayerNode.compile(node, [
      [Config.node, Layer.mock(Config, { get: () => Effect.succeed(config), mayRun: () => Effect.succeed(true) })],
      [
        Npm.node,
        Layer.mock(Npm, { which: (name) => (packages === "stalled" ? Effect.never : Effect.succeed(packages[name])) })
      ],
      [RuntimeFlags.node, RuntimeFlags.configLayer(flags)],
      [
        EventV2Bridge.node,
        Layer.mock(EventV2Bridge, {
          publish: ({ type }, data) => Effect.sync(() => (events?.push(type), { id: "evt_1", type, data }))
        })
      ]
    ])
    return Effect.acquireUseRelease(
      Effect.sync(() => vi.stubEnv("PATH", [bin, ...systemFolder].join(delimiter))),
      () => Effect.scopedWith((scope) => Effect.provideService(operation, InstanceRef, instanceIn(directory, scope))),
      () => Effect.sync(() => vi.unstubAllEnvs())
    ).pipe(Effect.provide(services), Effect.provideService(References.MinimumLogLevel, "Error"))
  }

/** On Linux, a killed orphan may stay a zombie for long, until its new parent collects it. */
export function isRunning(pid: number) {
  if (process.platform !== "linux") return isAlive(pid)
  try {
    return !readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z ")
  } catch {
    return false
  }
}

/** The path of a program from this repository's own packages. */
export const packageProgram = (name: string) => join(import.meta.dirname, "..", "node_modules", ".bin", name)

export const eventually = Effect.fnUntraced(function* <R = never>(
  condition: () => boolean | Effect.Effect<boolean, never, R>
) {
  while (true) {
    const holds = condition()
    if (typeof holds === "boolean" ? holds : yield* holds) return
    yield* Effect.sleep(20)
  }
})
