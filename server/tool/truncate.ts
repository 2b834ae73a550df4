// Outputs that are too long for the model are kept in a file, of which it reads a part.

import { join } from "node:path"
import { Clock, Context, Effect, Layer, Schedule } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { prefixes } from "#common/identifier.ts"
import { Config } from "#server/config/config.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type SavedOutput, saveOutput } from "#server/tool/saved-output.ts"

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

type Truncated =
  | { readonly content: string; readonly truncated: false }
  | { readonly content: string; readonly truncated: true; readonly outputPath: string }

const defaults: Limits = { maxLines: 2000, maxBytes: 50 * 1024 }
const retentionMs = 7 * 24 * 60 * 60 * 1000

export class Truncate extends Context.Service<
  Truncate,
  {
    readonly output: (
      text: string,
      options?: Partial<Limits> & { readonly direction?: "head" | "tail" },
      /** Who reads the result: an agent that can hand the file to another one is told so. */
      agent?: Pick<AgentInfo, "permission">
    ) => Effect.Effect<Truncated>
    /** Saves a text in a new file, to which more can be added. */
    readonly write: (text: string) => Effect.Effect<SavedOutput>
    readonly limits: () => Effect.Effect<Limits>
  }
>()("@kestrune/Truncate") {
  static readonly layer = Layer.effect(Truncate, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Truncate,
    layer: Truncate.layer,
    dependencies: [Config.node, FSUtil.node]
  })
}

function* make() {
  const config = yield* Config
  const fs = yield* FSUtil

  const limits = Effect.fn("Truncate.limits")(function* () {
    const own = yield* Effect.catchDefect(config.get(), (error) =>
      Effect.as(Effect.logWarning("no limits from the configuration", error), undefined)
    )
    return {
      maxLines: own?.tool_output?.max_lines ?? defaults.maxLines,
      maxBytes: own?.tool_output?.max_bytes ?? defaults.maxBytes
    }
  })

  const write = Effect.fn("Truncate.write")((text: string) => saveOutput(text))

  const output: Truncate["Service"]["output"] = Effect.fn("Truncate.output")(function* (text, options = {}, agent) {
    const { direction = "head", ...own } = options
    const { kept, removed } = cutText(text, { ...(yield* limits()), ...own }, direction)
    if (removed === undefined) return { content: text, truncated: false }
    const saved = yield* write(text)
    const notice = [
      `...${removed} truncated...`,
      `The tool call succeeded but the output was truncated. ${saved.notice()}\n${hasTaskTool(agent) ? hints.delegate : hints.search}`
    ]
    const content = (direction === "head" ? [kept, ...notice] : [...notice, kept]).join("\n\n")
    return { content, truncated: true, outputPath: saved.path }
  })

  const removeIfOld = Effect.fnUntraced(function* (path: string, now: number) {
    const { modifiedMs } = yield* fs.stat(path)
    if (modifiedMs < now - retentionMs) yield* fs.remove(path)
  })
  const cleanup = Effect.fn("Truncate.cleanup")(function* () {
    const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(Path.toolOutput), () => [])
    const now = yield* Clock.currentTimeMillis
    for (const { name } of entries.filter((entry) => entry.name.startsWith(`${prefixes.tool}_`))) {
      yield* Effect.ignore(removeIfOld(join(Path.toolOutput, name), now))
    }
  })
  yield* cleanup().pipe(
    Effect.catchCause((cause) => Effect.logError("truncation cleanup failed", cause)),
    Effect.repeat(Schedule.spaced("1 hour")),
    Effect.delay("1 minute"),
    Effect.forkScoped
  )

  return Truncate.of({ output, write, limits })
}

const hints = {
  delegate:
    "Use the Task tool to have explore agent process this file with Grep and Read (with offset/limit). Do NOT read the full file yourself - delegate to save context.",
  search: "Use Grep to search the full content or Read with offset/limit to view specific sections."
}

const hasTaskTool = (agent: Pick<AgentInfo, "permission"> | undefined) =>
  agent !== undefined && evaluate("task", "explore", agent.permission).action !== "deny"

/** Keeps whole lines from one end of a text, as many as fit. `removed` tells how much is gone, if anything is. */
export const cutText = (text: string, { maxLines, maxBytes }: Limits, direction: "head" | "tail") => {
  const lines = text.split("\n")
  const size = Buffer.byteLength(text)
  if (lines.length <= maxLines && size <= maxBytes) return { kept: text, removed: undefined }

  const fromEnd = direction === "tail"
  let count = 0
  let bytes = 0
  while (count < Math.min(maxLines, lines.length)) {
    const line = lines.at(fromEnd ? -1 - count : count)!
    const cost = Buffer.byteLength(line) + (count > 0 ? 1 : 0)
    if (bytes + cost > maxBytes) break
    bytes += cost
    count++
  }
  const kept = (fromEnd ? lines.slice(lines.length - count) : lines.slice(0, count)).join("\n")
  return { kept, removed: count < maxLines ? `${size - bytes} bytes` : `${lines.length - count} lines` }
}
