// The three requests that add a user's message to a session: a prompt, a slash command and a shell command.

import type { ModelRef } from "#common/records/message.ts"
import { ServerScope } from "#renderer/platform/scope.ts"
import { type BuiltPart, withAttachments } from "#renderer/prompt/send/request.ts"
import type { PromptContextItem } from "#renderer/prompt/state/items.ts"
import { type Prompt, type PromptMode, promptText } from "#renderer/prompt/state/parts.ts"
import type { ServerSync } from "#renderer/sync/mirror/server-mirror.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

export interface TargetServer {
  sdk: ServerSDK
  sync: ServerSync
}

export interface SessionAddress {
  sessionID: string
  directory: string
}

/** Plain data with everything that was chosen when the user sent the prompt. */
export interface OutgoingPrompt {
  prompt: Prompt
  context: readonly PromptContextItem[]
  mode: PromptMode
  /** The server command at the start of the text. */
  command?: string | undefined
  agent: string
  model: ModelRef
  variant?: string | undefined
}

type PostedMessage = OutgoingPrompt & { messageID: string; parts: readonly BuiltPart[] }

/** Resolves as soon as the server has stored the message. */
export async function postPrompt(
  { sdk }: TargetServer,
  { sessionID, directory }: SessionAddress,
  message: PostedMessage
) {
  const { messageID: id, agent, model, variant, command, parts } = message
  const api = sdk.createApi(directory)

  if (message.mode === "shell") {
    return untilStored(sdk, id, (signal) =>
      sdk.client.session.shell(
        { sessionID, directory, messageID: id, agent, model, command: promptText(message.prompt) },
        { signal }
      )
    )
  }
  const options = { fetch: async (request: Request) => sdk.fetch(await withAttachments(request, parts)) }
  if (command) {
    const notes = parts.flatMap((part) => (part.type === "text" && part.synthetic ? [part.text] : []))
    const files = parts.filter((part) => part.type === "file")
    const words = promptText(message.prompt).trimStart().slice(`/${command}`.length).trim()
    const commandArguments = [words, ...notes].filter(Boolean).join("\n\n")
    const choice = { id: model.modelID, providerID: model.providerID, ...(variant && { variant }) }
    return untilStored(sdk, id, (signal) =>
      api.session.command(
        { sessionID, id, agent, model: choice, command, arguments: commandArguments, files },
        { ...options, signal }
      )
    )
  }
  await api.session.prompt({ sessionID, id, agent, model, variant, parts }, options)
}

/** Rejects if the server can't be reached. */
export async function isStored({ sdk }: TargetServer, session: SessionAddress, messageID: string) {
  const isV1 = (await sdk.protocol) === "v1"
  // Without a newer message, this one is missing. Requesting a missing message would log an error in the console.
  if (isV1 && (await isNewerThanAll(sdk, session, messageID))) return false
  try {
    await (isV1 ? sdk.client : sdk.client.v2).session.message({ ...session, messageID })
    return true
  } catch (error) {
    if (serverErrorStatus(error) === 404) return false
    throw error
  }
}

async function isNewerThanAll({ client }: ServerSDK, session: SessionAddress, messageID: string) {
  const [newest] = (await client.session.messages({ ...session, limit: 1 })).data
  if (!newest) return true
  const { info } = newest
  return info.id < messageID && !(info.role === "assistant" && info.parentID === messageID)
}

/** For requests whose response comes only at the end of the turn. Later errors are shown in the conversation. */
async function untilStored(sdk: ServerSDK, messageID: string, begin: (signal: AbortSignal) => Promise<unknown>) {
  const connection = new AbortController()
  const call = begin(connection.signal)
  const stored = Promise.withResolvers<void>()
  const stop = sdk.event.listen(({ details }) => {
    if (details.type === "message.updated" && details.properties.info.id === messageID) stored.resolve()
  })
  call.catch((error: unknown) => connection.signal.aborted || console.warn(`The turn of ${messageID} failed`, error))
  await Promise.race([call, stored.promise]).finally(stop)
  // A browser allows six connections to a server, and a turn may take an hour. The local server continues without one.
  if (sdk.scope === ServerScope.local) connection.abort()
}
