// Calls a tool as a turn does, in a folder of the test's own.

import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { Effect, Layer, References } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { KnownFiles } from "#server/history/known-files.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { Documents } from "#server/project/document/documents.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { Instruction, type InstructionFile } from "#server/tool/instruction.ts"
import type { Tool, ToolContext } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"
import { projectIn } from "#test/instance.ts"

/** Creates a folder with these files. */
export function folderWith(files: Readonly<Record<string, string | Uint8Array>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "folder-"))
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
  return folder
}

const real = LayerNode.group([
  AppProcess.node,
  Documents.node,
  FSUtil.node,
  RuntimeFlags.node,
  Ripgrep.node,
  Truncate.node
])

/** For calls without a conversation, which may replace any file. */
export const noConversation = Layer.mock(KnownFiles, {
  recordRead: () => Effect.void,
  recordWrite: () => Effect.void,
  version: () => Effect.undefined,
  lines: () => Effect.succeed([{ first: 1 }])
})

function services({ config = {}, instructions = [], pluginEnv = {} }: CallOptions) {
  const mocks = Layer.mergeAll(
    Layer.mock(Instruction, { resolve: () => Effect.succeed(instructions) }),
    Layer.mock(LSP, { touchFile: () => Effect.void }),
    noConversation,
    Layer.mock(Plugin, {
      trigger: (hook, _input, output) => Effect.succeed(hook === "shell.env" ? { ...output, env: pluginEnv } : output)
    })
  )
  const layer = Layer.mock(Config, { get: () => Effect.succeed(config), getWithoutFolder: () => Effect.undefined })
  return Layer.merge(
    LayerNode.compile(real, [[Config.node, LayerNode.make({ service: Config, layer })]]),
    Layer.merge(mocks, layer)
  )
}

type Services = Layer.Success<ReturnType<typeof services>>
type Ask = Parameters<ToolContext["ask"]>[0]

export interface CallOptions {
  readonly directory: string
  readonly config?: ConfigInfo
  /** Instruction files that apply to every file that is read. */
  readonly instructions?: readonly InstructionFile[]
  /** The variables that a plugin gives the agent's commands. */
  readonly pluginEnv?: Readonly<Record<string, string>>
  readonly context?: Partial<ToolContext>
}

/** Returns the tool's result, with the permissions that it has asked for. A failure is a defect, as in a turn. */
export const callTool = <R extends Services>(
  tool: Effect.Effect<Tool, never, R>,
  args: unknown,
  options: CallOptions
) =>
  Effect.scopedWith((scope) => {
    const asks: Ask[] = []
    const call = Effect.flatMap(tool, ({ execute }) =>
      execute(args, {
        sessionID: "ses_1",
        messageID: "msg_1",
        callID: "call_1",
        agent: "build",
        abort: new AbortController().signal,
        extra: {},
        messages: [],
        metadata: () => Effect.void,
        ask: (ask) => Effect.sync(() => void asks.push(ask)),
        rules: [],
        ...options.context
      })
    )
    const { directory } = options
    const instance = { directory, worktree: directory, project: projectIn(directory), scope }
    return call.pipe(
      Effect.provideService(InstanceRef, instance),
      Effect.provideService(References.MinimumLogLevel, "Warn"),
      Effect.provide(services(options)),
      Effect.map((result) => ({ ...result, asks }))
    )
  })
