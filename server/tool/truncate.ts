// Truncates output that is too long for the model. The full text is saved in a file that the agent can search.

import { Context, Effect, Layer } from "effect"
import type { AgentInfo } from "#common/agent.ts"
import { Config } from "#server/config/config.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { fits, type Limits, limitsFrom } from "#server/tool/output-limits.ts"
import { outputCleanup, type SavedOutput, saveOutput } from "#server/tool/saved-output.ts"

type Truncated =
  | { readonly content: string; readonly truncated: false }
  | { readonly content: string; readonly truncated: true; readonly outputPath: string }

export class Truncate extends Context.Service<
  Truncate,
  {
    readonly output: (
      text: string,
      options?: Partial<Limits> & { readonly direction?: "head" | "tail" },
      /** The agent that gets the result. If it may start subagents, it is advised to let one read the file. */
      agent?: Pick<AgentInfo, "permission">
    ) => Effect.Effect<Truncated>
    /** Saves a text in a new file, which can be appended to. */
    readonly write: (text: string) => Effect.Effect<SavedOutput>
    readonly limits: () => Effect.Effect<Limits>
  }
>()("@kestrune/Truncate") {
  static readonly layer = Layer.effect(Truncate, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Truncate,
    layer: Truncate.layer,
    dependencies: [Config.node, outputCleanup]
  })
}

function* make() {
  const config = yield* Config

  const limits = Effect.fn("Truncate.limits")(function* () {
    const own = yield* Effect.catchDefect(config.get(), (error) =>
      Effect.as(Effect.logWarning("no limits from the configuration", error), undefined)
    )
    return limitsFrom(own?.tool_output)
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

  return Truncate.of({ output, write, limits })
}

const hints = {
  delegate:
    "Use the Task tool to have explore agent process this file with Grep and Read (with offset/limit). Do NOT read the full file yourself - delegate to save context.",
  search: "Use Grep to search the full content or Read with offset/limit to view specific sections."
}

const hasTaskTool = (agent: Pick<AgentInfo, "permission"> | undefined) =>
  agent !== undefined && evaluate("task", "explore", agent.permission).action !== "deny"

/** Keeps as many whole lines from one end of a text as fit. `removed` says how much was cut, undefined if nothing. */
export function cutText(text: string, { maxLines, maxBytes }: Limits, direction: "head" | "tail") {
  if (fits(text, { maxLines, maxBytes })) return { kept: text, removed: undefined }
  const lines = text.split("\n")
  const size = Buffer.byteLength(text)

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
