// An MCP server over standard input and output with the faults of real ones: it prints a greeting to its output, and
// leaves a child process behind. It appends both process ids to the file $PIDS. With "mute" it never answers; with
// "late" it answers only once the file $PIDS-go exists.

import { spawn } from "node:child_process"
import { appendFileSync, existsSync } from "node:fs"
import { devNull } from "node:os"
import { createInterface } from "node:readline"
import { setTimeout as sleep } from "node:timers/promises"

const send = (message: object) => process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`)
const said = (text: string) => ({ content: [{ type: "text", text }] })

/** A picture of one pixel. */
const dot = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="

const tools: Record<string, (args: object) => unknown> = {
  echo: (args) => ({ ...said(JSON.stringify(args)), _meta: { source: "lab" } }),
  surroundings: () => said(JSON.stringify({ cwd: process.cwd(), names: Object.keys(process.env) })),
  flood: () => new Promise((done) => process.stderr.write("noise\n".repeat(1e5), () => done(said("行\n".repeat(3e6))))),
  page: () => said("上\u2028下\u2029"),
  picture: () => ({ content: [{ type: "image", mimeType: "image/png", data: dot }] }),
  slow: () => new Promise((done) => setTimeout(done, 300, said("done"))),
  hang: () => new Promise(() => {}),
  refuse: () => ({ ...said("MCP error -32602: No such paper"), isError: true }),
  crash: () => process.exit(1),
  grow: () => {
    tools["grown"] = () => said("new")
    send({ method: "notifications/tools/list_changed" })
    return said("grew")
  }
}

const describe = (name: string) => ({
  name,
  inputSchema: { type: "object" },
  ...(name === "echo" && { description: "Repeats its input" }),
  ...(name === "hang" && { annotations: { readOnlyHint: true } }),
  ...(name === "hang" && { outputSchema: { type: "object", properties: { a: { $ref: "#/$defs/missing" } } } })
})

const methods: Record<string, (params: any) => unknown> = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: { listChanged: true } },
    serverInfo: { name: "stand-in", version: "1" }
  }),
  "tools/list": ({ cursor }) => {
    const all = Object.keys(tools).map(describe)
    return cursor ? { tools: all.slice(1) } : { tools: all.slice(0, 1), nextCursor: "rest" }
  },
  "tools/call": ({ name, arguments: args }) => tools[name]!(args)
}

const child = spawn(process.execPath, ["-e", "setTimeout(() => {}, 300_000)"], { stdio: "inherit" })
appendFileSync(process.env["PIDS"] ?? devNull, `${process.pid} ${child.pid} `)
console.log("Listening.")
if (process.argv[2] === "late") while (!existsSync(`${process.env["PIDS"]}-go`)) await sleep(50)
if (process.argv[2] === "mute") process.on("SIGTERM", () => {})
else {
  createInterface(process.stdin).on("line", async (line) => {
    const { id, method, params = {} } = JSON.parse(line)
    if (id !== undefined) send({ id, result: await methods[method]!(params) })
  })
}
