// The one road of a prompt to the server, for editors, hand-offs and follow-ups alike.

import { generateID } from "#common/identifier.ts"
import { ScopedKey } from "#renderer/platform/scope.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { isImage } from "../state/parts.ts"
import { isStored, type OutgoingPrompt, post, type SendingServer, type SessionAddress } from "./post.ts"
import { blobDataUrl, buildRequestParts, type BuiltPart, toOptimisticPart } from "./request.ts"
import { waitForPromptWorktree } from "./worktree.ts"

export interface SendInput {
  server: SendingServer
  outgoing: OutgoingPrompt
  /** The session, or the step that creates it. */
  session: SessionAddress | (() => Promise<SessionAddress>)
  /** Shows the session as working before the server says so. True unless given. */
  optimisticBusy?: boolean | undefined
  /** The id of an earlier attempt, which the server may have taken. */
  messageID?: string | undefined
  /** Hears the message's id before anything is posted. */
  onAttempt?: ((messageID: string) => void) | undefined
}

/** `earlier`: an attempt that seemed to fail had arrived, so nothing was posted now. */
export type SendOutcome =
  | { status: "sent"; earlier?: true }
  | { status: "cancelled" }
  | { status: "failed"; error: unknown }

/** By session, the last message of which nobody knows whether it arrived. Sent again, it is the same message. */
const unconfirmed = new Map<string, { content: string; messageID: string; parts: BuiltPart[] }>()

/** Never rejects. Unless the prompt was sent, nothing of it stays in the conversation. */
export async function sendPrompt(input: SendInput): Promise<SendOutcome> {
  const undo: (() => void)[] = []
  const outcome = await send(input, undo).catch((error: unknown) => ({ status: "failed" as const, error }))
  if (outcome.status !== "sent") for (const step of undo) step()
  return outcome
}

async function send(input: SendInput, undo: (() => void)[]): Promise<SendOutcome> {
  const { server, outgoing } = input
  const { sdk } = server
  const session = typeof input.session === "function" ? await input.session() : input.session
  const { sessionID, directory } = session
  const key = ScopedKey.from(sdk.scope, sessionID)

  const hideBusy = input.optimisticBusy === false ? undefined : showBusy(server, sessionID)
  if (hideBusy) undo.push(hideBusy)
  if (!(await waitForPromptWorktree(sdk, session))) return { status: "cancelled" }

  const content = JSON.stringify([outgoing.mode, outgoing.prompt, outgoing.context])
  const earlier = unconfirmed.get(key)?.content === content ? unconfirmed.get(key) : undefined
  const retriedID = input.messageID ?? earlier?.messageID
  if (retriedID && (await isStored(server, session, retriedID))) {
    unconfirmed.delete(key)
    hideBusy?.()
    return { status: "sent", earlier: true }
  }

  const parts =
    earlier?.parts ??
    buildRequestParts({ ...outgoing, images: await readImages(outgoing), sessionDirectory: directory })
  const messageID = retriedID ?? generateID("message")
  input.onAttempt?.(messageID)
  // The server writes the message of a command or a shell line in words of its own.
  if (outgoing.mode === "normal" && !outgoing.command)
    undo.push(showMessage(server, sessionID, messageID, outgoing, parts))

  const protocol = await sdk.protocol
  undo.push(sdk.lastSentModel.track(sessionID, messageID, protocol))
  try {
    unconfirmed.delete(key)
    await post(server, session, { ...outgoing, messageID, parts })
  } catch (error) {
    // The answer may have been lost on its way back, and a proxy answers 502 or 504 for a server that goes on working.
    const status = serverErrorStatus(error)
    if (status !== undefined && status !== 502 && status !== 504) throw error
    unconfirmed.set(key, { content, messageID, parts })
    if (!(await isStored(server, session, messageID).catch(stillUnknown))) throw error
    unconfirmed.delete(key)
  }
  server.sync.session.optimistic.accept({ sessionID, messageID })
  if (protocol === "v1") void confirmSavedPrompt(server, session, messageID)
  return { status: "sent" }
}

function showMessage(
  { sync }: SendingServer,
  sessionID: string,
  id: string,
  { agent, model, variant }: OutgoingPrompt,
  parts: BuiltPart[]
) {
  const time = { created: Date.now() }
  const message = {
    id,
    sessionID,
    role: "user",
    time,
    agent,
    model: { ...model, ...(variant && { variant }) }
  } as const
  sync.session.optimistic.add({ sessionID, message, parts: parts.map((part) => toOptimisticPart(part, sessionID, id)) })
  return () => sync.session.optimistic.remove({ sessionID, messageID: id })
}

/** Answers how to take it back, or nothing for a session that works already. */
function showBusy({ sync }: SendingServer, sessionID: string) {
  if (sync.session.data.session_working(sessionID)) return undefined
  const show = (type: "busy" | "idle") => sync.session.update((draft) => (draft.session_status[sessionID] = { type }))
  show("busy")
  return () => show("idle")
}

const readImages = ({ prompt }: OutgoingPrompt) =>
  Promise.all(prompt.filter(isImage).map(async (image) => ({ ...image, dataUrl: await blobDataUrl(image) })))

function stillUnknown(error: unknown) {
  console.warn("Could not ask whether the message has arrived", error)
  return false
}

/** The event that names the message's model is lost when the stream has a gap. */
async function confirmSavedPrompt({ sdk }: SendingServer, session: SessionAddress, messageID: string) {
  if (!sdk.lastSentModel.tracks(messageID)) return
  try {
    const { info } = (await sdk.client.session.message({ ...session, messageID })).data
    if (info.role === "user") sdk.lastSentModel.confirm(info.id, info.sessionID, info.model)
  } catch (error) {
    console.warn("Could not confirm the model of the sent message", error)
  }
}
