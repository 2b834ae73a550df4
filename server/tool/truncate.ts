// Truncates output that is too long for the model. The full text is saved in a file that the agent can search.

import { Context, Effect, Layer } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import { Config } from "#server/config/config.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { breakJsonLines } from "#server/tool/json-lines.ts"
import { firstBytes, fits, lastBytes, type Limits, limitsFrom } from "#server/tool/output-limits.ts"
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
    const settings = yield* Effect.catchDefect(config.get(), (error) =>
      Effect.as(Effect.logWarning("no limits from the configuration", error), undefined)
    )
    return limitsFrom(settings?.tool_output)
  })

  const write = Effect.fn("Truncate.write")((text: string) => saveOutput(text))

  const output: Truncate["Service"]["output"] = Effect.fn("Truncate.output")(function* (text, options = {}, agent) {
    const { direction = "head", ...ownLimits } = options
    const { kept, removed } = cutText(text, { ...(yield* limits()), ...ownLimits }, direction)
    if (removed === undefined) return { content: text, truncated: false }
    const readable = breakJsonLines(text)
    const saved = yield* write(readable)
    const hint = hasTaskTool(agent) ? hints.delegate : hints.search
    const notice = [
      `...${removed} truncated...`,
      `The tool call succeeded but the output was truncated. ${saved.notice()}\n${hint}${readable === text ? "" : hints.json}`
    ]
    const content = (direction === "head" ? [kept, ...notice] : [...notice, kept]).join("\n\n")
    return { content, truncated: true, outputPath: saved.path }
  })

  return Truncate.of({ output, write, limits })
}

const hints = {
  delegate:
    "Use the Task tool to have explore agent process this file with Grep and Read (with offset/limit). Do NOT read the full file yourself - delegate to save context.",
  search: "Use Grep to search the full content or Read with offset/limit to view specific sections.",
  json: " In the file, the JSON has line breaks."
}

const hasTaskTool = (agent: Pick<AgentInfo, "permission"> | undefined) =>
  agent !== undefined && evaluate("task", "explore", agent.permission).action !== "deny"

/**
 * Keeps as many whole lines from one end of a text as fit. If they fill less than half of the limit, a part of the next
 * line follows. `removed` says how much was cut, undefined if nothing.
 */
export function cutText(text: string, { maxLines, maxBytes }: Limits, direction: "head" | "tail") {
  if (fits(text, { maxLines, maxBytes })) return { kept: text, removed: undefined }
  const fromEnd = direction === "tail"
  const lines = fromEnd ? text.split("\n").reverse() : text.split("\n")
  const join = (kept: readonly string[]) => (fromEnd ? kept.toReversed() : kept).join("\n")

  let count = 0
  let bytes = 0
  while (count < Math.min(maxLines, lines.length)) {
    const cost = Buffer.byteLength(lines[count]!) + (count > 0 ? 1 : 0)
    if (bytes + cost > maxBytes) break
    bytes += cost
    count++
  }
  const whole = lines.slice(0, count)
  if (count === maxLines) return { kept: join(whole), removed: `${lines.length - count} lines` }

  const room = maxBytes - bytes - (count > 0 ? 1 : 0)
  const part = (fromEnd ? lastBytes : firstBytes)(lines[count]!, room)
  const kept = join(bytes < maxBytes / 2 ? [...whole, part] : whole)
  return { kept, removed: `${Buffer.byteLength(text) - Buffer.byteLength(kept)} bytes` }
}
