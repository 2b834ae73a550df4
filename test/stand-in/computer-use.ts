// A fake of the program that controls other applications: an MCP server with the argument "mcp", a single call with
// "call". Its only application shows the content of the file $INTERFACE.

import { appendFileSync, readFileSync } from "node:fs"
import { createInterface } from "node:readline"

const file = process.env["INTERFACE"] ?? ""
const state = () => ({ content: [{ type: "text", text: readFileSync(file, "utf8") }] })
const [command] = process.argv.slice(2)

if (command === "call") console.log(JSON.stringify(state()))
else {
  const tools = ["get_app_state", "click", "type_text"].map((name) => ({ name, inputSchema: { type: "object" } }))
  const methods: Record<string, (params: any) => unknown> = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: "computer-use", version: "1" }
    }),
    "tools/list": () => ({ tools }),
    "tools/call": ({ name, arguments: { element_index: index } }) => {
      if (name === "click") appendFileSync(`${file}.clicks`, `${index}\n`)
      return state()
    }
  }
  createInterface(process.stdin).on("line", (line) => {
    const { id, method, params } = JSON.parse(line)
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result: methods[method]!(params) }))
  })
}
