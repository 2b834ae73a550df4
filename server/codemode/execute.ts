// The tool that runs a script, and the description of the tools that a script can call.

import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { makeCodeMode } from "#server/codemode/codemode.ts"
import { ScriptFiles } from "#server/codemode/files.ts"
import { withoutTimeLimit } from "#server/codemode/time-limit.ts"
import { instructions } from "#server/codemode/tool/catalog.ts"
import { type CatalogEntry, groupByServer, projectMcpResult, toolTree } from "#server/codemode/tool/mcp.ts"
import { prepareProcess } from "#server/codemode/worker/process.ts"
import { disabled } from "#server/config/permission/rule.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { latest } from "#server/history/latest.ts"
import { sanitize } from "#server/mcp/key.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import type { ToolSwitches } from "#server/tool/code-mode.ts"
import { define } from "#server/tool/define.ts"
import { fromMcpTool } from "#server/tool/mcp/tools.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

/**
 * Only the time limit can be replaced: 10 * 60_000 is 600,000 ms, so ten minutes, unless the
 * runtime flags give another value. The number of tool calls and the output size are the same for
 * each script.
 */
const limits = { timeoutMs: 10 * 60_000, maxToolCalls: 200, maxOutputBytes: 24_000 }

const parameters = Schema.Struct({
  code: Schema.String.annotate({ description: "The script: JavaScript or TypeScript, the body of an async function" })
})

export const makeExecuteTool = Effect.gen(function* () {
  // The default applies when the flag is undefined. A flag of 0 would be passed on as it is.
  const { codeModeTimeoutMs = limits.timeoutMs } = yield* RuntimeFlags
  const mcp = yield* MCP
  const plugins = yield* Plugin
  const truncate = yield* Truncate

  // Shared by `describe` and the tool itself, so that the same rules and switches lead to the same
  // tools in the description and in the script. A tool drops out if the rules disable it or if its
  // switch is exactly `false`; a missing switch leaves it visible.
  const visibleTools = Effect.fnUntraced(function* (rules: PermissionRuleset, switches: ToolSwitches = {}) {
    const tools = yield* mcp.tools()
    const disabledTools = disabled(Object.keys(tools), rules)
    const visible = Object.entries(tools).filter(([key]) => !disabledTools.has(key) && switches[key] !== false)
    // Passes the names of all clients, including those whose tools were all filtered out above.
    return groupByServer(Object.fromEntries(visible), [...(yield* mcp.clients()).keys()].map(sanitize))
  })

  /** Applies plugins and permissions as if the model had called the tool itself. */
  const call = Effect.fnUntraced(
    function* ({ key, tool }: CatalogEntry, args: JsonRecord, context: ToolContext) {
      const { execute } = yield* fromMcpTool(key, tool)
      const callInfo = { tool: key, sessionID: context.sessionID, callID: context.callID ?? "" }
      // Plugins may replace the arguments. From here on `changed.args` must be used, so that the
      // permission request, the execution and the later trigger all see the same values.
      const changed = yield* plugins.trigger("tool.execute.before", callInfo, { args })
      // Adds the arguments to the permission request, because the user can't see their values in the script.
      const ask: ToolContext["ask"] = (request) =>
        withoutTimeLimit(context.ask({ ...request, metadata: { ...request.metadata, input: changed.args } }))
      // Ignores the tool's progress, because the card in the conversation belongs to the script.
      const result = yield* execute(changed.args, { ...context, ask, metadata: () => Effect.void })
      // What this trigger returns, not the raw result, is what gets projected for the script.
      return yield* plugins.trigger("tool.execute.after", { ...callInfo, args: changed.args }, result)
    },
    Effect.provideService(Truncate, truncate)
  )

  const tool = yield* define(
    "execute",
    Effect.succeed({
      description: instructions,
      parameters,
      execute: Effect.fnUntraced(function* ({ code }: typeof parameters.Type, context: ToolContext) {
        // Created for each run, because it holds the remaining size and the attachments of one
        // script.
        const files = new ScriptFiles()
        // Without a user message the switches are undefined, and `visibleTools` then treats no
        // tool as switched off.
        const entries = yield* visibleTools(context.rules, latest(context.messages).user?.tools)
        const tools = toolTree(entries, (entry, input) =>
          Effect.map(call(entry, input, context), (answer) => projectMcpResult(answer, files.add))
        )
        const toolCalls: { readonly name: string }[] = []
        // Names each tool once, in the order of the first calls: calls to a, b and a give "a, b".
        const title = () => [...new Set(toolCalls.map(({ name }) => name))].join(", ")
        const { execute } = makeCodeMode({
          tools,
          limits: { ...limits, timeoutMs: codeModeTimeoutMs },
          onToolCallStart: ({ name }) => {
            toolCalls.push({ name })
            // Sends a copy, because later calls still push to `toolCalls`.
            return context.metadata({ title: title(), metadata: { toolCalls: [...toolCalls] } })
          }
        })
        const result = yield* execute(code)
        // `files.withheld` is `false` if no attachment is hidden, and spreading `false` adds no
        // property.
        return {
          title: title(),
          output: JSON.stringify(result),
          metadata: { toolCalls: result.toolCalls, ...files.withheld },
          attachments: files.attachments
        }
      })
    })
  )

  const describe = Effect.fn("ToolRegistry.describeCodeMode")(function* (
    rules: PermissionRuleset,
    switches: ToolSwitches
  ) {
    const entries = yield* visibleTools(rules, switches)
    // Returns before the process is prepared, since a script would have no tools to call.
    if (entries.length === 0) return undefined
    // Starts a process in advance, because the model may answer with a script.
    prepareProcess()
    const configuredNames = Object.fromEntries(entries.map(({ server, tool }) => [server, tool.server]))
    // The tree is built only for its catalog here, so its handler is an effect that never
    // completes.
    return makeCodeMode({ tools: toolTree(entries, () => Effect.never) }).catalog(configuredNames)
  })

  return { tool, describe }
})
