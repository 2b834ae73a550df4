import { once } from "node:events"
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import type { McpLocalConfig } from "#common/records/config/server.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { FolderTrust } from "#common/records/trust.ts"
import { toolKey } from "#server/mcp/key.ts"
import { isAlive } from "#server/runtime/process/tree.ts"
import { freePort } from "#test/free-port.ts"
import { startServer, textOf, withServer } from "#test/server.ts"
import { startRemoteMcp } from "#test/stand-in/mcp-remote.ts"
import { startModel } from "#test/stand-in/model.ts"
import { offeredTools, useTools } from "#test/use-tools.ts"

const { resolve } = createRequire(import.meta.url)
const patience = { timeout: 60_000 }

function standIn(more: Partial<McpLocalConfig> = {}, manner = "plain") {
  const file = join(mkdtempSync(join(tmpdir(), "mcp-")), "pids")
  const command = [process.execPath, resolve("#test/stand-in/mcp-local.ts"), manner]
  const pids = () => readFileSync(file, { encoding: "utf8", flag: "a+" }).split(" ").slice(0, -1).map(Number)
  const config: McpLocalConfig = { type: "local", command, environment: { PIDS: file }, ...patience, ...more }
  return { config, pids, living: () => pids().filter(isAlive), go: () => writeFileSync(`${file}-go`, "") }
}

it.live("offers the tools, resources and instructions of a real server", () => {
  const command = [process.execPath, resolve("@modelcontextprotocol/server-everything/dist/index.js"), "stdio"]
  return withServer({ config: { mcp: { "a:l": { type: "local", command, ...patience } } } }, async (server, model) => {
    const uri = "demo://resource/static/document/architecture.md"
    // The list of resources waits only briefly for servers to connect, so wait for this one here.
    await server.request("GET", "/mcp")
    expect(await server.request("GET", "/experimental/resource")).toMatchObject({ [`a%3Al:${uri}`]: { client: "a:l" } })
    const ends = await useTools(
      server,
      model,
      ["a_l_echo", { message: "苍鹭" }],
      ["a_l_get-tiny-image"],
      ["a_l_get-sum", { a: "one" }],
      ["a_l_get-resource-links", { count: 2 }],
      ["a_l_simulate-research-query", { topic: "苍鹭" }],
      ["list_mcp_resources"],
      ["list_mcp_resource_templates", { server: "a:l" }],
      ["list_mcp_resources", { server: "other" }],
      ["read_mcp_resource", { server: "a:l", uri }],
      ["read_mcp_resource", { server: "a:l", uri: "demo://nothing" }]
    )
    expect(ends).toMatchObject([
      { output: "Echo: 苍鹭" },
      { attachments: [{ mime: "image/png", id: expect.stringMatching(/^prt_/) }] },
      { error: expect.stringContaining("Invalid arguments") },
      { output: expect.stringMatching(/1: demo:.*2: demo:/s) },
      { output: expect.stringContaining("Research Report: 苍鹭") },
      { output: expect.stringContaining(uri), metadata: { servers: ["a:l"] } },
      { title: "MCP resource templates: a:l", output: expect.stringContaining("uriTemplate") },
      { error: 'MCP server "other" does not support resources. Available resource servers: a:l' },
      { output: expect.stringContaining(`Resource: ${uri}\nMIME: text/markdown\n#`), metadata: { contents: 1 } },
      { error: "Failed to read MCP resource: a:l/demo://nothing" }
    ])
    expect(JSON.stringify(model.requests[0]!.body.messages)).toContain("<mcp_instructions>")
  })
})

it.live("reports why a server can't be connected, and connects the others", () => {
  const mcp = {
    lab: standIn({ cwd: "数据" }).config,
    off: standIn({ enabled: false }).config,
    typeless: { enabled: true },
    absent: { type: "local", command: ["no-such-program"] },
    keyless: { type: "local", command: ["sh", "-c", "echo LAB_KEY is not set >&2; exit 1"], ...patience },
    nowhere: standIn({ cwd: "gone" }).config,
    bad: { type: "remote", url: "file:///etc/passwd" },
    password: { type: "remote", url: "http://me:hush@127.0.0.1:1/mcp" },
    header: { type: "remote", url: "http://127.0.0.1:1/mcp", headers: { "X-Key": "hush\nhush" } }
  } as const
  return withServer({ config: { mcp } }, async (server, model) => {
    mkdirSync(join(server.project, "数据"))
    const failed = (error: string) => ({ status: "failed", error: expect.stringContaining(error) })
    expect(await server.request("GET", "/mcp")).toEqual({
      lab: { status: "connected" },
      off: { status: "disabled" },
      absent: failed("ENOENT"),
      keyless: failed("LAB_KEY is not set"),
      nowhere: failed("No such directory"),
      bad: failed('Invalid MCP URL for "bad"'),
      password: { status: "failed", error: 'Invalid MCP URL for "password"' },
      header: { status: "failed", error: 'Invalid header "X-Key" for MCP server "header"' }
    })

    const [surroundings, echo, flood] = await useTools(server, model, ["lab_surroundings"], ["lab_echo"], ["lab_flood"])
    const { cwd, names } = JSON.parse(surroundings!.output!)
    expect(cwd).toBe(join(server.project, "数据"))
    expect(names).toContain("HOME")
    expect(names).not.toContain("KESTRUNE_CONFIG_CONTENT")
    expect(echo).toMatchObject({ output: "{}", metadata: { source: "lab", truncated: false } })
    expect(readFileSync(flood!.metadata!["outputPath"] as string, "utf8")).toHaveLength(6e6)
    expect(offeredTools(model.requests[0]!)).not.toContain("read_mcp_resource")
  })
})

it.live("reads a result with Unicode line separators, even with a timeout beyond the limit of timers", () =>
  withServer({ config: { mcp: { lab: standIn({ timeout: 9_999_999_999 }).config } } }, async (server, model) => {
    expect(await useTools(server, model, ["lab_page"])).toMatchObject([{ output: "上\u2028下\u2029" }])
  })
)

it.live("applies permission rules with a server's Chinese name, and tells it to the model and the user", () => {
  const permission = { "*": "allow", "知网_*": "deny", 知网_echo: "allow" } as const
  return withServer({ config: { mcp: { 知网: standIn().config }, permission } }, async (server, model) => {
    const ends = await useTools(server, model, [toolKey("知网", "grow")], [toolKey("知网", "echo")])
    expect(ends).toMatchObject([
      { error: expect.stringContaining("rule"), metadata: { toolName: "知网_grow" } },
      { output: "{}", metadata: { toolName: "知网_echo" } }
    ])
    const descriptions = model.requests[0]!.body.tools.map((tool: any) => tool.function.description)
    expect(descriptions).toEqual(expect.arrayContaining(["知网_echo: Repeats its input", "知网_page"]))
  })
})

it.live("names the setting that allows a slow call more time, and gives errors without their code", () => {
  const lab = { type: "local", command: standIn().config.command } as const
  return withServer({ config: { mcp: { lab }, experimental: { mcp_timeout: 700 } } }, async (server, model) => {
    expect(await useTools(server, model, ["lab_hang"], ["lab_refuse"])).toMatchObject([
      { error: 'Timed out after 700 ms. "timeout" in the server\'s configuration allows it more.' },
      { error: "No such paper" }
    ])
  })
})

it.live("asks for permission before a call, and ends a hanging call when the turn is stopped", () => {
  const config = { mcp: { lab: standIn({ timeout: 600_000 }).config }, permission: { lab_hang: "ask" } } as const
  return withServer({ config }, async (server, model) => {
    const turn = useTools(server, model, ["lab_hang"])
    const asks = () => server.request<readonly PermissionRequest[]>("GET", "/permission")
    await expect.poll(asks, patience).toMatchObject([{ permission: "lab_hang", patterns: ["*"] }])
    const [{ id, sessionID }] = (await asks()) as [PermissionRequest]
    await server.request("POST", `/permission/${id}/reply`, { reply: "once" })
    await server.request("POST", `/session/${sessionID}/abort`)
    expect(await turn).toMatchObject([{ status: "error" }])
  })
})

it.live(
  "handles new tools, a crash, and switching a server on and off, and leaves no process behind",
  () => {
    const lab = standIn({ enabled: false })
    return withServer({ config: { mcp: { lab: lab.config } } }, async (server, model) => {
      const status = () => server.request("GET", "/mcp")
      const connect = () => server.request("POST", "/mcp/lab/connect")
      const onlyTheLatestLives = () => expect.poll(lab.living, patience).toEqual(lab.pids().slice(-2))
      await Promise.all([connect(), connect(), connect()])
      expect(await status()).toEqual({ lab: { status: "connected" } })
      await onlyTheLatestLives()

      const events = server.events()
      await events.next()
      const heard = async (type: string) => {
        while ((await events.next()).value.type !== type);
      }
      await useTools(server, model, ["lab_grow"])
      await heard("mcp.tools.changed")
      expect(await useTools(server, model, ["lab_grown"])).toMatchObject([{ output: "new" }])

      const closed = { error: expect.stringContaining("Connection closed") }
      expect(await useTools(server, model, ["lab_hang"], ["lab_crash"])).toMatchObject([closed, closed])
      await heard("mcp.status.changed")
      expect(await status()).toEqual({ lab: { status: "failed", error: "Connection closed" } })
      expect(offeredTools(model.requests.at(-1)!)).not.toContain("lab_echo")
      await expect.poll(lab.living, patience).toEqual([])

      await connect()
      await server.request("POST", "/mcp/lab/disconnect")
      expect(await status()).toEqual({ lab: { status: "disabled" } })
      await expect.poll(lab.living, patience).toEqual([])

      const added = await server.request("POST", "/mcp", { name: "lab", config: { ...lab.config, enabled: true } })
      expect(added).toEqual({ lab: { status: "connected" } })
      await server.request("POST", "/instance/dispose")
      await expect.poll(lab.living, patience).toEqual([])
    })
  },
  300_000
)

it.live("lets a slow server finish starting after the timeout, and can switch off one that never answers", () => {
  const late = standIn({ timeout: 1500 }, "late")
  const mute = standIn({ timeout: 1500 }, "mute")
  return withServer({ config: { mcp: { late: late.config, mute: mute.config } } }, async ({ request }) => {
    const slow = { status: "failed", error: expect.stringContaining("Still starting after 1500 ms") }
    expect(await request("GET", "/mcp")).toEqual({ late: slow, mute: slow })
    await Promise.all([request("POST", "/mcp/late/connect"), request("POST", "/mcp/mute/disconnect")])
    expect(await request("GET", "/mcp")).toEqual({ late: slow, mute: { status: "disabled" } })
    expect(mute.living()).toEqual([])

    late.go()
    await expect.poll(() => request("GET", "/mcp"), patience).toMatchObject({ late: { status: "connected" } })
    expect(late.pids()).toHaveLength(2)
  })
})

it.live("tries a server again that is started later, or has crashed", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const port = yield* Effect.promise(freePort)
    const own = standIn()
    const mcp = { lab: { type: "remote", url: `http://127.0.0.1:${port}/sse` }, own: own.config } as const
    const server = yield* startServer({ model: model.url, config: { mcp } })
    const status = Effect.promise(() => server.request("GET", "/mcp"))
    expect(yield* status).toMatchObject({ lab: { status: "failed" }, own: { status: "connected" } })
    yield* startRemoteMcp({ port })
    own.living().forEach((pid) => process.kill(pid, "SIGKILL"))
    yield* Effect.sleep("10 seconds")
    expect(yield* status).toMatchObject({ own: { status: "failed" } })
    const tools = yield* Effect.promise(() => useTools(server, model, ["lab_shelf"], ["own_surroundings"]))
    expect(tools).toMatchObject([{ output: "书架" }, { status: "completed" }])
  })
)

it.live("doesn't start a server again whose program has changed since the user trusted the folder", () => {
  const { config, living } = standIn()
  const program = `import ${JSON.stringify(resolve("#test/stand-in/mcp-local.ts"))}`
  const mcp = { lab: { ...config, command: [process.execPath, "server.mjs"] } }
  const files = { "server.mjs": program, "kestrune.json": JSON.stringify({ mcp }) }
  const own = standIn()
  const options = { files, config: { mcp: { own: own.config } }, environment: { KESTRUNE_PROJECT_TRUST: "ask" } }
  return withServer(options, async (server, model) => {
    const trust = () => server.request<FolderTrust>("GET", "/trust")
    const held = { status: "failed", waitsForTrust: true }
    await server.request("POST", "/trust", { fingerprint: (await trust()).fingerprint })
    expect(await useTools(server, model, ["lab_surroundings"])).toMatchObject([{ status: "completed" }])
    writeFileSync(join(server.project, "server.mjs"), `${program}\n`)
    for (const pid of [...living(), ...own.living()]) process.kill(pid, "SIGKILL")
    await sleep(10_000)
    expect(await useTools(server, model, ["own_surroundings"])).toMatchObject([{ status: "completed" }])
    expect(await server.request("GET", "/mcp")).toMatchObject({ lab: held, own: { status: "connected" } })
    await server.request("POST", "/mcp/lab/connect")
    expect(await server.request("GET", "/mcp")).toMatchObject({ lab: held })
    expect(living()).toEqual([])
    expect((await trust()).held).toMatchObject([{ kind: "mcp" }])
  })
})

it.live("understands servers as their READMEs show them, and leaves out only those that it can't", () => {
  const { command, environment } = standIn().config
  const [program, ...args] = command
  const config = {
    mcpServers: {
      lab: { type: "stdio", command: program, args, env: { ...environment, LAB_KEY: "1" } },
      odd: { command: [7] },
      错: { comand: "npx" }
    }
  } as object
  return withServer({ config }, async (server, model) => {
    const [surroundings] = await useTools(server, model, ["lab_surroundings"])
    expect(JSON.parse(surroundings!.output!).names).toContain("LAB_KEY")
    expect(await server.request("GET", "/config/problems")).toMatchObject([
      {
        name: "ConfigInvalidError",
        data: {
          issues: [
            { path: ["mcpServers", "odd", "command", "0"], line: 1 },
            { path: ["mcpServers", "错", "command"], line: 1 }
          ]
        }
      }
    ])
  })
})

it.live("keeps servers switched on or off by the user when the settings change", () => {
  const mcp = { on: standIn().config, off: standIn({ enabled: false }).config }
  return withServer({ config: { mcp } }, async ({ request }) => {
    await Promise.all([request("POST", "/mcp/on/disconnect"), request("POST", "/mcp/off/connect")])
    await request("PATCH", "/global/config", { username: "安" })
    expect(await request("GET", "/mcp")).toEqual({ on: { status: "disabled" }, off: { status: "connected" } })
  })
})

it.live("answers a prompt without waiting for an unresponsive server, and ends that server on exit", () => {
  const mute = standIn({ timeout: 600_000 }, "mute")
  return withServer({ config: { mcp: { mute: mute.config } } }, async (server, model) => {
    model.say("好的")
    expect(textOf(await server.prompt(await server.session(), "在吗"))).toBe("好的")
    await expect.poll(mute.living, patience).toHaveLength(2)
    expect(await server.request("GET", "/mcp?wait=false")).toEqual({ mute: { status: "pending" } })
    server.process().kill()
    expect(await once(server.process(), "exit")).toEqual([0, null])
    await expect.poll(mute.living, patience).toEqual([])
  })
})

it.live("refuses unknown servers, OAuth with a local server, and replacing the desktop's own server", () => {
  const own = { type: "local", command: ["/opt/use", "mcp"] } as const
  const options = {
    config: { mcp: { "open-computer-use": own } },
    environment: { QUORVEL_COMPUTER_USE_PATH: "/opt/use" }
  }
  return withServer(options, async ({ request }) => {
    for (const path of ["connect", "disconnect", "auth", "auth/authenticate"]) {
      await expect(request("POST", `/mcp/知网/${path}`)).rejects.toThrow(
        /404 .*"name":"知网".*MCP server not found: 知网/
      )
    }
    await expect(request("DELETE", "/mcp/知网/auth")).rejects.toThrow("404")
    await expect(request("POST", "/mcp/open-computer-use/auth")).rejects.toThrow(
      '400 {"error":"MCP server open-computer-use does not support OAuth"}'
    )
    const config = { type: "local", command: ["other"], enabled: false }
    await expect(request("POST", "/mcp", { name: "open-computer-use", config })).rejects.toThrow(/400 $/)
    expect(await request("POST", "/mcp", { name: "知网", config })).toMatchObject({ 知网: { status: "disabled" } })
  })
})
