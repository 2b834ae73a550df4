// The tools of a location. Selects them for a model and runs its calls.

import { Context, Effect, Layer, type Scope } from "effect"
import { recordOf } from "#common/json.ts"
import type { PermissionRulesetV2 } from "#common/records/v2/permission.ts"
import { disabled } from "#server/config/permission/rule.ts"
import { toRuleset } from "#server/config/permission/to-ruleset.ts"
import type { ToolDefinition } from "#server/llm/request.ts"
import { ToolOutput, type ToolResultValue } from "#server/llm/tool-output.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { describeArgumentsError, describeUnreadCall, suggestTool } from "#server/tool/invalid.ts"
import { ApplicationTools } from "#server/tool/v2/application-tools.ts"
import { type StorageError, ToolOutputStore } from "#server/tool/v2/output-store.ts"
import { type InvalidToolNameError, register, type Registration, type ToolSet } from "#server/tool/v2/registration.ts"
import { type ToolContextV2, ToolV2 } from "#server/tool/v2/tool.ts"

/**
 * Keeps the tools of a location by name, offers a model those that its rules allow, and runs the
 * calls it makes. Local registrations lie over the tools of the application and disappear when
 * their scope closes. `materialize` fixes the offered set at that moment, and its `settle` looks
 * up calls in this set. It then compares the tool with the current one, so that a call never
 * reaches a replacement. Output of a successful call passes through the output store, which
 * shortens it if necessary.
 */
interface ModelCall extends Omit<ToolContextV2, "toolCallID"> {
  readonly call: { readonly id: string; readonly name: string; readonly input: unknown }
}

export interface SettledCall {
  readonly result: ToolResultValue
  /** The output, shortened to the limits. Absent if the result is an error. */
  readonly output?: ToolOutput
  /** The files with the full output, if it was shortened. */
  readonly outputPaths?: readonly string[]
}

/** The tools that were offered in a request to a model. */
export interface MaterializedTools {
  /**
   * Made from the same set that `settle` uses, so both belong together and must come from one
   * `materialize`.
   */
  readonly definitions: readonly ToolDefinition[]
  /** Errors that the model can react to are returned as a result. All others fail and end the step. */
  readonly settle: (call: ModelCall) => Effect.Effect<SettledCall, StorageError | Error>
}

type Register = (tools: ToolSet) => Effect.Effect<void, InvalidToolNameError, Scope.Scope>

export class ToolRegistryV2 extends Context.Service<
  ToolRegistryV2,
  {
    /** Registers tools until the caller's scope closes. If two have the same name, the newer one wins. */
    readonly register: Register
    /** Returns the tools that the rules don't disable. */
    readonly materialize: (rules?: PermissionRulesetV2) => Effect.Effect<MaterializedTools>
  }
>()("@kestrune/v2/ToolRegistry") {
  static readonly layer = Layer.effect(ToolRegistryV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ToolRegistryV2,
    layer: ToolRegistryV2.layer,
    dependencies: [ApplicationTools.node, ToolOutputStore.node]
  })
}

/** The part of the registry that tools need to register themselves. */
export class ToolsV2 extends Context.Service<ToolsV2, { readonly register: Register }>()("@kestrune/v2/Tools") {
  /**
   * Passes on the `register` of the registry itself, so tools added through either service end up
   * in the same map.
   */
  static readonly layer = Layer.effect(
    ToolsV2,
    Effect.map(ToolRegistryV2, ({ register }) => ToolsV2.of({ register }))
  )
  static readonly node = LayerNode.makeLocationNode({
    service: ToolsV2,
    layer: ToolsV2.layer,
    dependencies: [ToolRegistryV2.node]
  })
}

function* make() {
  const application = yield* ApplicationTools
  const store = yield* ToolOutputStore
  /** All registrations by name, the newest last. */
  const localTools = new Map<string, readonly Registration[]>()

  // Later entries of a Map replace earlier ones, so local tools win over those of the application.
  // `at(-1)!` holds because `register` never leaves an empty list behind.
  const currentTools = () =>
    new Map([...application.entries(), ...Array.from(localTools, ([name, all]) => [name, all.at(-1)!] as const)])

  // The order of the checks matters: the offered set comes first, then the current tools, then the
  // input. Only after that does the tool run.
  const settle = Effect.fn("ToolRegistry.settle")(function* (
    advertised: ReadonlyMap<string, Registration>,
    { call, ...caller }: ModelCall
  ): Effect.fn.Return<SettledCall, StorageError | Error> {
    const registration = advertised.get(call.name)
    if (registration === undefined) {
      // Reached only if no offered tool is named `invalid`, so a real tool with this name would
      // take precedence.
      if (call.name === "invalid") return errorResult(describeUnreadCall(recordOf(call.input)["error"]))
      return errorResult(`Unknown tool: ${call.name}${suggestTool(call.name, [...advertised.keys()])}`)
    }
    // Compares objects, not names. Registering the same tool again makes a new object, so earlier
    // offers of it become stale. The entries of the application must likewise stay the same
    // objects while their tools do.
    if (currentTools().get(call.name) !== registration) return errorResult(`Stale tool call: ${call.name}`)

    // A string is no object of arguments, so the model is told what is wrong with it and the tool
    // is not called.
    if (typeof call.input === "string") {
      return errorResult(`Invalid tool input: ${describeArgumentsError(call.input)}`)
    }

    const context = { ...caller, toolCallID: call.id }
    // Turns a typed failure into a value, so that the next step can sort it. Defects and
    // interruption are not caught by this.
    const settled = yield* Effect.result(ToolV2.behaviourOf(registration.tool).settle(call.input, context))
    if (settled._tag === "Failure") {
      const { failure } = settled
      // The message of a ToolFailure goes back to the model, which can try again. Any other error
      // fails the effect.
      return failure instanceof ToolFailure ? errorResult(failure.message) : yield* Effect.fail(failure)
    }
    // Only successful output gets here; error messages are returned without being shortened. A
    // storage error makes the whole call fail.
    const { output, outputPaths } = yield* store.bound({
      sessionID: caller.sessionID,
      toolCallID: call.id,
      output: settled.success
    })
    // The result is made from the shortened output, so the two agree. `outputPaths` is left out if
    // nothing was saved.
    return { result: ToolOutput.toResultValue(output), output, ...(outputPaths.length > 0 && { outputPaths }) }
  })

  // Inside the method, `register` is the imported function, which checks all names before it hands
  // over the registrations. The map is therefore not touched if one name is invalid.
  return ToolRegistryV2.of({
    register: Effect.fn("ToolRegistry.register")((tools) =>
      register(tools, (registrations) =>
        Effect.acquireRelease(
          Effect.sync(() => {
            // Adds to the end and keeps older registrations, which become current again once the
            // newer ones are removed.
            for (const [name, one] of registrations) localTools.set(name, [...(localTools.get(name) ?? []), one])
          }),
          () =>
            Effect.sync(() => {
              for (const [name, one] of registrations) {
                // Removes by identity and not from the end, because scopes can close in any order.
                // If the older of two closes first, the newer one stays current. The list must
                // exist, since a registration remains in it until its own release.
                const others = localTools.get(name)!.filter((registration) => registration !== one)
                // An empty list must go, or its name would hide the application's tool with an
                // undefined entry.
                if (others.length === 0) localTools.delete(name)
                else localTools.set(name, others)
              }
            })
        )
      )
    ),

    materialize: Effect.fn("ToolRegistry.materialize")((rules = []) =>
      Effect.sync(() => {
        // The rules are matched against the action of the tool, which can differ from its name.
        const isDisabled = (name: string, { tool }: Registration) =>
          disabled([actionOf(name, tool)], toRuleset(rules)).size > 0
        // This set no longer changes after it is returned. Later registrations show up only
        // through the check for stale calls.
        const offered = new Map([...currentTools()].filter((entry) => !isDisabled(...entry)))
        return {
          definitions: Array.from(offered, ([name, { tool }]) => ToolV2.behaviourOf(tool).definition(name)),
          settle: (call) => settle(offered, call)
        }
      })
    )
  })
}

const errorResult = (value: string): SettledCall => ({ result: { type: "error", value } })

/**
 * Several tools can share one action: a rule that denies "edit" also disables a tool named `write`
 * whose permission is "edit".
 */
const actionOf = (name: string, tool: ToolV2) => ToolV2.behaviourOf(tool).permission ?? name
