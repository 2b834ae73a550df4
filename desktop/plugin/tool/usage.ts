/*
 * Defines one tool without arguments that asks for read permission and fetches the account's
 * usage.
 */
import { tool, toRead } from "#desktop/plugin/tool/tool.ts"

export const usage = tool({
  description: `Reads the account's coins and free tokens.`,
  args: {},
  ask: () => toRead("account:usage"),
  call: (_, { client, options }) => client.usage(options.userID, options.signal)
})
