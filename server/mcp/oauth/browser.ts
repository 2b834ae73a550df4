// Opens a URL in the user's default browser.

import { setTimeout as sleep } from "node:timers/promises"
import { Context, Effect, Layer } from "effect"
import { type McpError, tryMcpCall } from "#server/mcp/error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Process } from "#server/runtime/process/process.ts"
import { keepRunningAtExit } from "#server/runtime/process/tree.ts"

export class McpBrowser extends Context.Service<
  McpBrowser,
  { readonly open: (url: string) => Effect.Effect<void, McpError> }
>()("@kestrune/McpBrowser") {
  static readonly layer = Layer.succeed(McpBrowser, { open: (url) => tryMcpCall(() => open(url)) })
  static readonly node = LayerNode.make({ service: McpBrowser, layer: McpBrowser.layer })
}

/** Commands that don't use a shell, which would interpret the "&" in a URL. */
const openers: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"]
}

/** Some of these commands run as long as the browser. A failing one exits at once. */
const graceMs = 500

async function open(url: string) {
  const opener = Process.spawn([...(openers[process.platform] ?? ["xdg-open"]), url], { detached: true })
  keepRunningAtExit(opener)
  const code = await Promise.race([opener.exited, sleep(graceMs, 0)])
  if (code !== 0) throw new Error(`Browser open failed with exit code ${code}`)
}
