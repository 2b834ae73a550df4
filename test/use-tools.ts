// Makes the scripted model call tools of a running server.

import type { ToolState } from "#common/records/message.ts"
import type { TestServer } from "#test/server.ts"
import type { ModelRequest, ScriptedModel } from "#test/stand-in/model.ts"

/** Makes all calls in one step of a new session, and returns their final states. */
export async function useTools(
  server: TestServer,
  model: ScriptedModel,
  ...calls: readonly (readonly [tool: string, args?: object])[]
) {
  model.say(
    calls.map(([call, args = {}]) => ({ call, with: args })),
    "好了"
  )
  // A turn waits only briefly for MCP servers to connect, so wait for them here.
  await server.request("GET", "/mcp")
  const session = await server.session()
  await server.prompt(session, "请")
  const parts = (await server.messages(session)).flatMap(({ parts }) => parts)
  return parts.flatMap((part): readonly ToolEnd[] => (part.type === "tool" ? [part.state] : []))
}

type ToolEnd = Pick<ToolState, "status"> & {
  readonly output?: string
  readonly error?: string
  readonly reason?: string
  readonly metadata?: Readonly<Record<string, unknown>>
}

export const offeredTools = ({ body }: ModelRequest): readonly string[] =>
  body.tools.map((tool: { function: { name: string } }) => tool.function.name)
