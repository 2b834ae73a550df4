/*
 * Calls tools through makeToolProxy and checks what a script would get back: results, error
 * messages, call counts, listed names, search pages and observer events. One small tree of tools
 * serves all cases, and each of its tools has inputs that lead to a particular outcome. Most cases
 * get a new proxy over that tree, because a proxy keeps the list of its calls. The effects run as
 * promises, with expected failures first turned into values or ignored.
 */
import { Effect, Schema } from "effect"
import { expect, it } from "vitest"
import { namespaceKeys } from "#server/codemode/tool/names.ts"
import { makeToolProxy } from "#server/codemode/tool/proxy.ts"
import { searchIndex } from "#server/codemode/tool/search.ts"
import { makeToolDefinition, type ToolTree } from "#server/codemode/tool/tree.ts"

const looped: Record<string, unknown> = {}
// An object that contains itself can't be copied as plain data, so calling this tool ends in the
// error for invalid output.
looped["self"] = looped

/**
 * A plain JSON Schema is validated by the Ajv library, while `year` uses an Effect schema, so the
 * two tools cover both ways of decoding.
 */
const jsonSchema = { type: "object", properties: { title: { type: "string", description: "Of the paper" } } }
const tools: ToolTree = {
  library: {
    get_pages: makeToolDefinition({
      description: "检索中文论文",
      input: { ...jsonSchema, required: ["title"] },
      run: ({ title }) => (title === "" ? Effect.fail(new Error("no title")) : Effect.succeed({ title }))
    }),
    year: makeToolDefinition({
      description: "",
      input: Schema.Struct({ of: Schema.Int }),
      output: Schema.Int,
      // A negative number interrupts the tool, and 0 returns a string, which the integer output
      // schema rejects.
      run: ({ of }) => (of < 0 ? Effect.interrupt : Effect.succeed(of > 0 ? of : "none"))
    })
  },
  // Without arguments it returns a Date, which reaches the script as an ISO string.
  plain: (...values: readonly unknown[]) => (values.length > 0 ? values : new Date(0)),
  looped: () => looped
}

const proxy = (maxToolCalls?: number) => makeToolProxy({ tools, index: searchIndex(tools), maxToolCalls })

it.each([
  ["library.get_pages", [{ title: "鲁迅" }], { title: "鲁迅" }],
  ["library.get_pages", [{}], "Invalid input for tool 'library.get_pages': data must have required property 'title'"],
  ["library.get_pages", [{}, {}], "Tool 'library.get_pages' expects exactly one input object."],
  ["library.get_pages", [{ title: "" }], "no title"],
  ["library.get_pages.more", [], "Unknown tool 'library.get_pages.more'."],
  ["library", [], "Tool 'library' is not callable."],
  ["constructor", [], "Unknown tool 'constructor'."],
  ["library.year", [{ of: 0 }], "Invalid output from tool 'library.year'."],
  ["library.year", [{ of: -1 }], "The tool was interrupted."],
  ["looped", [], "Invalid output from tool 'looped'."],
  ["plain", [], "1970-01-01T00:00:00.000Z"],
  ["plain", [1, [2]], [1, [2]]]
])("calling %s with %j returns %j", async (path, args, expected) => {
  // Replaces a failure with its message, so that one table can hold both results and errors.
  const call = Effect.catch(proxy().invoke(path.split("."), args), ({ message }) => Effect.succeed(message))
  expect(await Effect.runPromise(call)).toEqual(expected)
})

it("counts only valid calls, and refuses calls beyond the limit", async () => {
  const { calls, invoke } = proxy(2)
  const outcome = (path: string, input: unknown) =>
    Effect.runPromise(
      Effect.match(invoke(path.split("."), [input]), { onFailure: ({ name }) => name, onSuccess: () => "" })
    )
  // With a limit of 2, the invalid input isn't counted, but the empty title is, because that tool
  // fails only when it runs. The query of 1001 characters breaks the maximum of 1000 and isn't
  // counted either. The empty search is the second call, so `plain` is refused.
  expect(await outcome("library.get_pages", {})).toBe("ToolRuntimeError")
  expect(await outcome("library.get_pages", { title: "" })).toBe("ToolError")
  expect(await outcome("$codemode.search", { query: "论".repeat(1001) })).toBe("ToolRuntimeError")
  expect(await outcome("$codemode.search", {})).toBe("")
  expect(await outcome("plain", 1)).toBe("ToolRuntimeError")
  expect(calls).toEqual([{ name: "library.get_pages" }, { name: "$codemode.search" }])
})

it("lists own names only", () => {
  const { names } = proxy()
  // The names keep the order of the tree, and the proxy adds $codemode last.
  expect(namespaceKeys(names, [])).toEqual(["library", "plain", "looped", "$codemode"])
  // A tool is null in the tree of names, which gives an empty list and not an error.
  expect(namespaceKeys(names, ["plain"])).toEqual([])
  expect(() => namespaceKeys(names, ["library", "__proto__"])).toThrow("Unknown tool namespace 'library.__proto__'.")
})

// "论文检索" doesn't occur in the description as a whole, but its two words do. "!" contains no words,
// so it lists every described tool by path. `plain` and `looped` have no definition and can't be
// found.
it.each([
  [{ query: "tools.library.year" }, ["tools.library.year"]],
  [{ query: "论文检索" }, ["tools.library.get_pages"]],
  [{ query: "getPage" }, ["tools.library.get_pages"]],
  [{ query: "papers" }, ["tools.library.get_pages"]],
  [{ query: "!" }, ["tools.library.get_pages", "tools.library.year"]],
  [{ namespace: "other" }, []]
])("searching for %j finds %j", async (input, paths) => {
  const found = await Effect.runPromise(proxy().invoke(["$codemode", "search"], [input]))
  expect(found).toMatchObject({ items: paths.map((path) => ({ path })), remaining: 0, next: null })
})

it("returns search results in pages", async () => {
  const page = (input: object) => Effect.runPromise(proxy().invoke(["$codemode", "search"], [input]))
  expect(await page({ limit: 1 })).toMatchObject({ remaining: 1, next: { offset: 1 } })
  expect(await page({ limit: 1, offset: 1 })).toMatchObject({ items: [{ path: "tools.library.year" }], next: null })
  // An offset past the end gives an empty page, and `remaining` stays at 0 instead of becoming
  // negative.
  expect(await page({ offset: 9 })).toMatchObject({ items: [], remaining: 0, next: null })
})

it("reports the start and end of each call to an observer", async () => {
  const seen: object[] = []
  const observe = (call: object) => Effect.sync(() => void seen.push(call))
  const observers = { onToolCallStart: observe, onToolCallEnd: observe }
  const { invoke } = makeToolProxy({ tools, index: [], ...observers })
  // The failure is ignored here, because the observer's second event has to report it.
  await Effect.runPromise(Effect.ignore(invoke(["library", "get_pages"], [{ title: "" }])))
  const call = { index: 0, name: "library.get_pages", input: { title: "" } }
  expect(seen).toEqual([call, { ...call, durationMs: expect.any(Number), outcome: "failure", message: "no title" }])
})
