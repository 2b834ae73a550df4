// Tests the tool in a real server with a real MCP server. The tests beside the interpreter cover the language.

import { createRequire } from "node:module"
import { setTimeout } from "node:timers/promises"
import { it } from "@effect/vitest"
import { expect } from "vitest"
import type { PermissionRequest } from "#common/records/permission.ts"
import { sanitize } from "#server/mcp/key.ts"
import { type TestServer, withServer } from "#test/server.ts"
import type { ScriptedModel } from "#test/stand-in/model.ts"
import { offeredTools, useTools } from "#test/use-tools.ts"

/**
 * The MCP server runs in a child process with the same Node binary. That process needs a file
 * path, so the `#test` alias is resolved here.
 */
const command = [process.execPath, createRequire(import.meta.url).resolve("#test/stand-in/mcp-local.ts"), "plain"]
const environment = { KESTRUNE_EXPERIMENTAL_CODE_MODE: "1" }
/**
 * The key `t` is the namespace in scripts (`tools.t.echo`) and the prefix in permission rules
 * (`t_echo`).
 */
const mcp = { t: { type: "local", command, timeout: 60_000 } } as const

/**
 * Lets the model call the tool once and parses its output. A script that fails therefore gives an
 * object with `ok: false` and doesn't throw.
 */
async function execute(server: TestServer, model: ScriptedModel, code: string) {
  const [end] = await useTools(server, model, ["execute", { code }])
  return JSON.parse(end!.output!)
}

/**
 * Returns a function, because `expect.poll` has to repeat the request.
 */
const asksOf = (server: TestServer) => () => server.request<readonly PermissionRequest[]>("GET", "/permission")

// The same server is configured a second time under a name that isn't ASCII, to check that the
// catalog shows both the user's name and its sanitized form.
it.live("calls many tools of MCP servers at once", () =>
  withServer({ config: { mcp: { ...mcp, 知网: mcp.t } }, environment }, async (server, model) => {
    const code = "return (await Promise.all([1, 2, 3, 4].map((n) => tools.t.slow({ n })))).length"
    const slow = { name: "t.slow" }
    expect(await execute(server, model, code)).toEqual({ ok: true, value: 4, toolCalls: [slow, slow, slow, slow] })
    const { description } = model.requests[0]!.body.tools.find((tool: any) => tool.function.name === "execute").function
    expect(description).toContain("tools.t.echo(input: {}): Promise<unknown>")
    expect(description).toContain(`## 知网 (${sanitize("知网")})`)

    // All 21 pictures stay attached, but the last one, at index 20, is marked as withheld from the
    // model.
    const pictures = "for (let i = 0; i < 21; i++) await tools.t.picture({})"
    expect(await useTools(server, model, ["execute", { code: pictures }])).toMatchObject([
      { attachments: { length: 21 }, metadata: { withheld: { 20: "A script can show you 20 at most." } } }
    ])

    // Pins down where the interpreter differs from plain JavaScript: a namespace is a "function",
    // a date becomes ISO text, and `String()` gives "undefined". Sorting without a comparator
    // compares text as usual, so 10 comes before 9.
    const kinds =
      'return [typeof tools, typeof tools.t, "5" == 5, [1,2] == "1,2", new Date(0) + "", String(), [10,9,1].sort(), Object.keys(tools)]'
    const date = "1970-01-01T00:00:00.000Z"
    const values = [
      "object",
      "function",
      true,
      true,
      date,
      "undefined",
      [1, 10, 9],
      ["t", sanitize("知网"), "$codemode"]
    ]
    expect(await execute(server, model, kinds)).toEqual({ ok: true, value: values, toolCalls: [] })
  })
)

it.live(
  "doesn't block the server with an endless script, waits for the user's permission, and reports where a script failed",
  () =>
    withServer(
      {
        config: { mcp, permission: { "*": "allow", t_echo: "ask" } },
        environment: { ...environment, KESTRUNE_EXPERIMENTAL_CODE_MODE_TIMEOUT_MS: "1500" }
      },
      async (server, model) => {
        for (const code of ["console.log(1); while (true) {}", `return /^(a+)+$/.test("${"a".repeat(40)}!")`]) {
          let answers = 0
          // The sign tells the loop below that the turn has ended: after 40 answers, the count
          // becomes -40 and the loop stops. `finally` passes the result on, so `turn` can still be
          // awaited for it.
          const turn = execute(server, model, code).finally(() => (answers = -answers))
          while (answers >= 0) {
            await server.request("GET", "/global/health")
            answers++
          }
          const error = { kind: "TimeoutExceeded", message: "Execution timed out after 1500ms." }
          // The regex script logs nothing. Spreading `false` adds no key, so the comparison then
          // expects no `logs` at all.
          const logs = code.startsWith("console") && { logs: ["1"] }
          expect(await turn).toEqual({ ok: false, error, ...logs, toolCalls: [] })
          expect(-answers).toBeGreaterThan(10)
        }
        const asking = execute(server, model, "await tools.t.echo({}); return 1")
        const asks = asksOf(server)
        await expect.poll(asks, { timeout: 60_000 }).toHaveLength(1)
        // Longer than the limit of 1500 ms, so the script can succeed only if waiting for the
        // user's answer doesn't count.
        await setTimeout(1700)
        await server.request("POST", `/permission/${(await asks())[0]!.id}/reply`, { reply: "once" })
        expect(await asking).toMatchObject({ ok: true, value: 1 })

        // The script returns 1 without awaiting the call, but the failed call still makes the
        // whole run fail.
        const unawaited = "Unhandled rejection from an un-awaited tool call: Unknown tool 't.nope'."
        expect(await execute(server, model, "tools.t.nope({}); return 1")).toMatchObject({
          ok: false,
          error: { kind: "UnknownTool", message: expect.stringContaining(unawaited) },
          toolCalls: []
        })
        // The type syntax must be removed without moving any line, or the reported line would not
        // be 3.
        const lines = ["interface A { x: number }", "const a: A = { x: 1 }", "return nope"]
        expect(await execute(server, model, lines.join("\n"))).toMatchObject({
          error: { message: expect.stringMatching(/^Unknown identifier 'nope'\./), location: { line: 3 } }
        })
      }
    )
)

it.live("applies plugins, permission rules and the user's answers to a script's calls", () => {
  const permission = { "*": "allow", t_echo: "ask", t_page: "deny" } as const
  // The first hook changes the arguments before the user is asked, so the permission request
  // already contains `seen`. The second one appends a text to the tool's answer, which the script
  // sees after a line break.
  const plugin = `export default async () => ({
    "tool.execute.before": ({ tool }, call) => { if (tool === "t_echo") call.args.seen = true },
    "tool.execute.after": ({ tool }, answer) => { if (tool === "t_echo") answer.content.push({ type: "text", text: "checked" }) }
  })`
  return withServer(
    { config: { mcp, permission }, environment, files: { ".kestrune/plugins/guard.js": plugin } },
    async (server, model) => {
      const asks = asksOf(server)
      const reply = async (reply: string) => {
        // Matching the whole array also requires that exactly one request is pending.
        await expect
          .poll(asks, { timeout: 60_000 })
          .toMatchObject([
            { permission: "t_echo", patterns: ["*"], metadata: { tool: "t_echo", input: { seen: true } } }
          ])
        await server.request("POST", `/permission/${(await asks())[0]!.id}/reply`, { reply })
      }
      const allowed = execute(server, model, "return await tools.t.echo({ n: 1 })")
      await reply("once")
      expect(await allowed).toMatchObject({ value: '{"n":1,"seen":true}\nchecked' })

      // The user's refusal reaches the script as an ordinary error that it can catch.
      const refused = execute(server, model, "try { await tools.t.echo({}) } catch (error) { return error.message }")
      await reply("reject")
      expect(await refused).toMatchObject({ value: expect.stringContaining("The user rejected permission") })

      // `echo` waits for permission while `slow` finishes and wins. The pending request must then
      // disappear without a reply.
      const raced = "await Promise.race([tools.t.echo({}), tools.t.slow({})]); await tools.t.slow({}); return 1"
      const race = execute(server, model, raced)
      // The request exists only until `slow` ends, so the short interval keeps the poll from
      // missing it.
      await expect.poll(asks, { timeout: 60_000, interval: 10 }).toHaveLength(1)
      await expect.poll(asks, { timeout: 60_000, interval: 10 }).toEqual([])
      expect(await race).toMatchObject({ value: 1 })

      // A denied tool isn't refused when called; for the script it doesn't exist.
      expect(await execute(server, model, "return await tools.t.page({})")).toMatchObject({
        error: { kind: "UnknownTool" }
      })
    }
  )
})

it.live("is offered only if there are tools to call", () =>
  withServer({ config: { mcp, permission: { "*": "allow", "t_*": "deny" } }, environment }, async (server, model) => {
    // Any tool call would do here, since it only makes the model receive a request whose tools can
    // be read.
    await useTools(server, model, ["glob", { pattern: "*" }])
    expect(offeredTools(model.requests[0]!)).not.toContain("execute")
    // The session's own rule allows one tool that the configuration denies, which is enough for
    // `execute` to be offered.
    const allowed = await server.session({ permission: [{ permission: "t_echo", pattern: "*", action: "allow" }] })
    // Sends one message and looks at the newest request to the model, so two calls must not
    // overlap.
    const offers = async (switches: object) => {
      model.say("好")
      const parts = [{ type: "text", text: "请" }]
      await server.request("POST", `/session/${allowed.id}/message`, { parts, ...switches })
      return offeredTools(model.requests.at(-1)!).includes("execute")
    }
    // The second message switches off the only allowed tool, and `execute` goes with it.
    expect([await offers({}), await offers({ tools: { t_echo: false } })]).toEqual([true, false])
    // This list isn't tied to a session: it has `execute`, right after `apply_patch`, although the
    // configuration denies all its tools.
    const ids = await server.request<readonly string[]>("GET", "/experimental/tool/ids")
    expect(ids.at(ids.indexOf("apply_patch") + 1)).toBe("execute")
  })
)
