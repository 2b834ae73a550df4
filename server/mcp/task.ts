// Calls tools that run as tasks of their server: it answers at once, and is asked for the result later.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { RequestOptions } from "@modelcontextprotocol/sdk/shared/protocol.js"
import type * as Protocol from "@modelcontextprotocol/sdk/types.js"

/** The timeout applies to each request, not to the whole task. When the signal fires, the server is told to stop it. */
export async function callAsTask(
  client: Client,
  call: Protocol.CallToolRequest["params"],
  options: RequestOptions
): Promise<Protocol.CallToolResult> {
  const { CallToolResultSchema } = await import("@modelcontextprotocol/sdk/types.js")
  const { tasks } = client.experimental
  let stop = () => {}
  options.signal?.addEventListener("abort", () => stop(), { once: true })
  for await (const message of tasks.callToolStream(call, CallToolResultSchema, { ...options, task: {} })) {
    if (message.type === "result") return message.result
    if (message.type === "error") throw message.error
    const { taskId, status } = message.task
    // It may have ended meanwhile, or the connection may be closed.
    stop = () => void tasks.cancelTask(taskId).catch(() => {})
    // The library's error doesn't contain the reason, but the result does.
    if (status === "failed") return await tasks.getTaskResult(taskId, CallToolResultSchema, options)
  }
  throw new Error("The task has ended without a result")
}
