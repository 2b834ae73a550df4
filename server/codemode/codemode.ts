// Code mode: the model calls many tools from one short script.

import { Effect } from "effect"
import { executeWithLimits, type ExecutionLimits } from "#server/codemode/run.ts"
import { catalogText, instructions } from "#server/codemode/tool/catalog.ts"
import { type CallObservers, makeToolProxy } from "#server/codemode/tool/proxy.ts"
import { searchIndex } from "#server/codemode/tool/search.ts"
import { isToolDefinition, type ToolTree } from "#server/codemode/tool/tree.ts"

interface CodeModeOptions extends CallObservers {
  readonly tools?: ToolTree
  readonly limits?: ExecutionLimits
  /** In characters. */
  readonly discovery?: { readonly catalogBudget: number }
}

/**
 * Applies when the caller sets no `discovery`.
 */
const CATALOG_BUDGET = 16_000

/**
 * Invalid tools or limits throw here, before any script runs. The index is built once and shared
 * by the catalog and the proxies of all runs, while each `execute` makes a new proxy with the call
 * limit. Options not named here go to that proxy as observers.
 */
export function makeCodeMode({ tools = {}, limits = {}, discovery, ...observers }: CodeModeOptions) {
  assertValidTools(tools)
  assertValidLimits(limits)
  const index = searchIndex(tools)
  return {
    /** Returns the description of the tools for the model. `configuredNames` has the user's names for namespaces. */
    catalog: (configuredNames: Readonly<Record<string, string>> = {}) =>
      catalogText(index, discovery?.catalogBudget ?? CATALOG_BUDGET, configuredNames),
    instructions: () => instructions,
    /** Runs are independent of each other. */
    execute: (code: string) =>
      Effect.suspend(() =>
        executeWithLimits(
          code,
          makeToolProxy({ ...observers, tools, index, maxToolCalls: limits.maxToolCalls }),
          limits
        )
      )
  }
}

/**
 * Calls itself for each nested namespace, so '$codemode' is refused at every level, not just at
 * the top. Functions and tool definitions are leaves.
 */
function assertValidTools(tools: ToolTree) {
  if ("$codemode" in tools) throw new TypeError("The namespace '$codemode' is reserved.")
  for (const [name, node] of Object.entries(tools)) {
    if (typeof node === "function" || isToolDefinition(node)) continue
    // `typeof` gives "object" for null and arrays too, so both need their own test.
    if (typeof node !== "object" || node === null || Array.isArray(node))
      throw new TypeError(`'${name}' is neither a tool nor a namespace.`)
    assertValidTools(node)
  }
}

/**
 * Zero is valid, while -1, 1.5 and NaN throw. A limit that is left out isn't checked, but one
 * explicitly set to undefined is refused.
 */
function assertValidLimits(limits: ExecutionLimits) {
  for (const [name, limit] of Object.entries(limits))
    if (!Number.isSafeInteger(limit) || limit < 0) throw new RangeError(`${name} must be a whole number, not ${limit}.`)
}
