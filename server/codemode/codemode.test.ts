/*
 * Runs whole scripts through `makeCodeMode` and checks their results, their logs and what happened
 * to their tool calls, with one separate check of the size limit in `ScriptFiles`. Most tests call
 * `execute`, which builds a code mode around the recording tools of `makeTools` and turns its
 * effect into a promise. A test that checks events makes its own tools and passes them in, because
 * the concurrent tests overlap in time and would otherwise mix their entries. Failures of a script
 * come back as results with an `error`, not as rejected promises.
 */
import { Effect, Fiber } from "effect"
import { expect, it } from "vitest"
import { makeCodeMode } from "#server/codemode/codemode.ts"
import { ScriptFiles } from "#server/codemode/files.ts"
import type { ExecutionLimits } from "#server/codemode/run.ts"
import { withoutTimeLimit } from "#server/codemode/time-limit.ts"
import { makeToolDefinition } from "#server/codemode/tool/tree.ts"

/** `wait` records when it starts and whether it was interrupted. `fail` fails after the given time. */
function makeTools() {
  const events: string[] = []
  const input = { type: "object", properties: { ms: { type: "number" }, as: {} } }
  // Succeeds with `as` if it is given and with the duration otherwise: `{ ms: 30 }` gives 30, `{
  // as: 2 }` gives 2 at once, and `{}` gives 0.
  const wait = ({ ms = 0, as }: { ms?: number; as?: unknown }) => Effect.as(Effect.sleep(ms), as ?? ms)
  const tools = {
    t: {
      wait: makeToolDefinition({
        description: "",
        input,
        // Suspending delays the "start" entry until the call really runs, instead of recording it
        // when the effect is built.
        run: (args) =>
          Effect.suspend(() => {
            events.push(`start ${args.as ?? args.ms}`)
            // The "stop" entry is written only on interruption, so a wait that runs to its end
            // leaves just its "start".
            return Effect.onInterrupt(wait(args), () => Effect.sync(() => events.push(`stop ${args.as ?? args.ms}`)))
          })
      }),
      fail: makeToolDefinition({
        description: "",
        input,
        // The message is the value of the wait as text, so `{ ms: 50 }` fails with "50" after 50
        // ms. These calls record no events.
        run: (args) => Effect.flatMap(wait(args), (as) => Effect.fail(new Error(`${as}`)))
      })
    }
  }
  return { tools, events }
}

/**
 * The default makes new tools for each call. Pass your own to read their `events` afterwards.
 */
const execute = (code: string, limits: ExecutionLimits = {}, { tools } = makeTools()) =>
  Effect.runPromise(makeCodeMode({ tools, limits }).execute(code))

it.concurrent("calls tools concurrently", async () => {
  const { tools, events } = makeTools()
  const code = "return await Promise.all([30, 20, 10].map((ms) => tools.t.wait({ ms })))"
  const names = [{ name: "t.wait" }, { name: "t.wait" }, { name: "t.wait" }]
  // The wait of 10 ms ends first, but the values keep the order of the array.
  expect(await execute(code, {}, { tools, events })).toEqual({ ok: true, value: [30, 20, 10], toolCalls: names })
  expect(events).toEqual(["start 30", "start 20", "start 10"])
})

it.concurrent("settles promises in their order, and cancels the calls that lose a race", async () => {
  const { tools, events } = makeTools()
  // `slow` would take about 104 days, so `allSettled` can return only because losing the race has
  // rejected it. In `Promise.all`, the failure after 2 ms comes first in time, yet the script
  // receives "50": the order in the array decides.
  const code = `
    const slow = tools.t.wait({ ms: 9e9 })
    const winner = await Promise.race([slow, tools.t.wait({ ms: 1 })])
    const [lost] = await Promise.allSettled([slow])
    try { await Promise.all([tools.t.fail({ ms: 50 }), tools.t.fail({ ms: 2 })]) }
    catch ({ message }) { return [winner, lost.reason.message, message] }`
  const lost = "This tool call was interrupted because another value settled a Promise.race first."
  expect(await execute(code, {}, { tools, events })).toMatchObject({ value: [1, lost, "50"] })
  expect(events).toEqual(["start 9000000000", "start 1", "stop 9000000000"])
})

it.concurrent("stops endless scripts, keeps their log, and doesn't block the server", async () => {
  const { tools, events } = makeTools()
  let ticks = 0
  // This timer shares the event loop with the code that starts the scripts. It could tick about
  // 150 times in 1500 ms, and hardly at all if a script blocked the loop.
  const clock = setInterval(() => ticks++, 10)
  // Three ways not to end: a busy loop, a single regex match that backtracks exponentially, and a
  // tool call that stays pending.
  const endless = ["while (true) {}", "/^(a+)+$/.test('a'.repeat(40) + '!')", "await tools.t.wait({ ms: 9e9 })"]
  const limits = { timeoutMs: 1500 }
  const results = await Promise.all(
    endless.map((code) =>
      execute(`console.log(1); try { ${code} } finally { console.log(2) }`, limits, { tools, events })
    )
  )
  clearInterval(clock)
  const error = { kind: "TimeoutExceeded", message: "Execution timed out after 1500ms." }
  // The missing "2" shows that a timeout doesn't let the script's `finally` block log anything
  // more.
  for (const result of results) expect(result).toMatchObject({ error, logs: ["1"] })
  expect(events).toEqual(["start 9000000000", "stop 9000000000"])
  expect(ticks).toBeGreaterThan(10)
})

it.concurrent("doesn't count the time that the user takes to answer", async () => {
  // Each question takes 2000 ms, longer than the whole limit of 1500 ms. The logged 1 proves that
  // the script got past both, and the endless loop proves that the limit applies again afterwards.
  const run = () => withoutTimeLimit(Effect.sleep(2000))
  const tools = { t: { ask: makeToolDefinition({ description: "", input: {}, run }) } }
  const code = "await Promise.all([tools.t.ask({}), tools.t.ask({})]); console.log(1); while (true) {}"
  const result = await Effect.runPromise(makeCodeMode({ tools, limits: { timeoutMs: 1500 } }).execute(code))
  expect(result).toMatchObject({ logs: ["1"], error: { kind: "TimeoutExceeded" } })
})

it("ends the script and its calls when the caller is interrupted", async () => {
  const { tools, events } = makeTools()
  const fiber = Effect.runFork(
    makeCodeMode({ tools }).execute("try { await tools.t.wait({ ms: 9e9 }) } catch { await tools.t.wait({}) }")
  )
  // Interrupting before the call has started would leave nothing to stop, so wait for its "start"
  // entry.
  await expect.poll(() => events).toHaveLength(1)
  await Effect.runPromise(Fiber.interrupt(fiber))
  // If the script could catch the interruption, its second call would add "start undefined" here.
  expect(events).toEqual(["start 9000000000", "stop 9000000000"])
})

it.concurrent("reports how many log lines exceed the output limit", async () => {
  // The returned text alone has 16 characters and exceeds the 10 bytes, so no log line fits.
  const code = "for (let i = 0; i < 1000; i++) console.log('line'); return 'abcdefghijklmnop'"
  const logs = ["[logs truncated: showing 0 of 1000 lines]"]
  expect(await execute(code, { maxOutputBytes: 10 })).toMatchObject({ logs, truncated: true })
})

it.concurrent("limits the number of calls, and refuses scripts that are empty or nested too deeply", async () => {
  const code =
    "const all = await Promise.allSettled([1, 2, 3].map((as) => tools.t.wait({ as }))); return all[2].reason.message"
  // The refused third call rejects inside the script and isn't listed in `toolCalls`.
  expect(await execute(code, { maxToolCalls: 2 })).toMatchObject({
    value: "Execution exceeded its tool-call limit of 2.",
    toolCalls: [{ name: "t.wait" }, { name: "t.wait" }]
  })
  expect(await execute(`return ${"[".repeat(9999)}${"]".repeat(9999)}`)).toMatchObject({
    error: { message: "Execution exceeded the maximum nesting depth." }
  })
  expect(await execute(" \n")).toEqual({
    ok: false,
    error: { kind: "ParseError", message: "Code cannot be empty." },
    toolCalls: []
  })
})

it.concurrent("survives a script that exhausts its memory", async () => {
  // One large allocation after many small ones would end the whole process if the script ran in it.
  const code = "const all = []; const list = 'a'.repeat(4e6).split(''); while (true) all.push(list.slice())"
  expect(await execute(code)).toMatchObject({
    error: { message: "Execution exceeded its memory limit of 512 MB." }
  })
})

it("keeps the files of tools up to the size limit, and fails the call that exceeds it", () => {
  // With a limit of 20, 15 + 10 is refused. The refused file must not count, because 15 + 5 then
  // fits exactly.
  const files = new ScriptFiles(20)
  const file = (length: number) => ({ type: "file", mime: "image/png", url: "a".repeat(length) }) as const
  files.add(file(15))
  expect(() => files.add(file(10))).toThrow("The tool ran, but the files of one script can have 64 MB together")
  files.add(file(5))
  expect(files.attachments).toHaveLength(2)
})

it.concurrent("formats logged values for the model", async () => {
  const code = `
    console.log("a", 1, { b: ["c", new Date(0), new Map([[1, () => 1]])] }, tools.t.wait({}))
    console.warn(NaN, undefined, null); console.table([{ a: 1 }, { b: "x" }]); console.table({ k: 1 }); console.dir()`
  const { logs } = await execute(code)
  // Strings are bare as direct arguments but quoted inside objects. Table cells are separated by
  // tabs, and a missing member leaves its cell empty, so row 0 ends with a tab.
  expect(logs).toEqual([
    'a 1 {"b":["c",1970-01-01T00:00:00.000Z,Map(1) [[1,[CodeMode reference]]]]} [Promise (await it to get its value)]',
    "[warn] NaN undefined null",
    "(index)\ta\tb\n0\t1\t\n1\t\tx",
    "(index)\tValue\nk\t1",
    "undefined"
  ])
})
