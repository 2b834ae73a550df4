// Sends every prompt to the server: from an editor, a panel or the queue of follow-ups.

import { sleep } from "#common/client/event-stream.ts"
import { generateID } from "#common/identifier.ts"
import { textOfFile } from "#renderer/content/artifact/artifact-content.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { DraftStore } from "#renderer/platform/storage/draft-store.ts"
import { dismissFolderNotices } from "#renderer/prompt/send/failure.ts"
import { findSelectedLines } from "#renderer/prompt/send/lines.ts"
import {
  isStored,
  type OutgoingPrompt,
  postPrompt,
  type SessionAddress,
  type TargetServer
} from "#renderer/prompt/send/post.ts"
import {
  attachmentUrl,
  buildRequestParts,
  type BuiltPart,
  fitsIntoPrompt,
  PromptTooLargeError,
  toOptimisticPart
} from "#renderer/prompt/send/request.ts"
import { waitForPromptWorktree } from "#renderer/prompt/send/worktree.ts"
import { isImage } from "#renderer/prompt/state/parts.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { pathOnServer } from "#renderer/sync/server/path.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

export interface SendInput {
  server: TargetServer
  outgoing: OutgoingPrompt
  /** The session, or a function that creates it. */
  session: SessionAddress | (() => Promise<SessionAddress>)
  openBlobs: DraftStore["openBlobs"]
  /** Shows the session as working before the server reports it. The default is true. */
  optimisticBusy?: boolean | undefined
  /** The id of an earlier attempt, which may have reached the server. */
  messageID?: string | undefined
  /** Called with the message's id before anything is posted, for example to store it. */
  onAttempt?: ((messageID: string) => Promise<void>) | undefined
}

/** `earlier` means that an attempt that seemed to fail had succeeded, so nothing was posted now. */
type SendOutcome =
  | { status: "sent"; earlier?: true }
  | { status: "cancelled" }
  /** `unconfirmedID` means that the message may have arrived anyway, so a retry must use this id. */
  | { status: "failed"; error: unknown; unconfirmedID?: string | undefined }

const EVENT_LIMIT_MS = 3000

/** The prompts that are being sent. */
const promptsBeingSent = new Set<{ sessionID: string; isStopped: boolean; outcome: Promise<SendOutcome> }>()

/** The parts of attempts that may still arrive, by message id. A retry posts the same parts again. */
const unconfirmedParts = new Map<string, BuiltPart[]>()

/** Never rejects. If the prompt isn't sent, it is removed from the conversation again. */
export async function sendPrompt(input: SendInput): Promise<SendOutcome> {
  const undo: (() => void)[] = []
  const toFailure = (error: unknown): SendOutcome => ({ status: "failed", error, unconfirmedID: input.messageID })
  const outcome = await send(input, undo).catch(toFailure)
  if (outcome.status !== "sent") for (const step of undo) step()
  return outcome
}

/** Stops the session's work, and that of a prompt that is still being sent. Returns null if that failed. */
export async function stopSession(sdk: ServerSDK, session: SessionAddress) {
  for (const prompt of promptsBeingSent) prompt.isStopped ||= prompt.sessionID === session.sessionID
  return interrupt(sdk, session)
}

/** Resolves when prompts that are being sent have arrived, because only then can the server take them back. */
export async function untilPromptsArrived(sessionID: string) {
  await Promise.allSettled(
    [...promptsBeingSent].flatMap((prompt) => (prompt.sessionID === sessionID ? prompt.outcome : []))
  )
}

const interrupt = (sdk: ServerSDK, { sessionID, directory }: SessionAddress) =>
  sdk
    .createApi(directory)
    .session.interrupt({ sessionID })
    .then(() => true)
    .catch(logFailure("stop the session"))

async function send(input: SendInput, undo: (() => void)[]): Promise<SendOutcome> {
  // Checked before a session is created for the prompt.
  if (typeof input.session === "function") await refuseTooLarge(input.outgoing)
  const session = typeof input.session === "function" ? await input.session() : input.session
  const prompt = { sessionID: session.sessionID, isStopped: false, outcome: sendTo(session, input, undo) }
  promptsBeingSent.add(prompt)
  const outcome = await prompt.outcome.finally(() => promptsBeingSent.delete(prompt))
  if (outcome.status === "sent") dismissFolderNotices(session.directory)
  // The request to stop has no attachments, and may have arrived before the prompt.
  if (prompt.isStopped && outcome.status === "sent") await interrupt(input.server.sdk, session)
  return outcome
}

async function sendTo(session: SessionAddress, input: SendInput, undo: (() => void)[]): Promise<SendOutcome> {
  const { server, outgoing } = input
  const { sdk, sync } = server
  const { sessionID, directory } = session
  const messageID = input.messageID ?? generateID("message")
  const show = (parts: BuiltPart[]) => undo.push(showMessage(server, sessionID, messageID, outgoing, parts))

  const endExpecting = input.optimisticBusy === false ? undefined : sync.session.activity.expectRun(sessionID)
  undo.push(() => endExpecting?.(false))
  const worktree = waitForPromptWorktree(sdk, session)
  if (sdk.worktrees.status(directory) === "pending") show(partsAsWritten(outgoing, directory))
  if (!(await worktree)) return { status: "cancelled" }

  if (input.messageID && (await isStored(server, session, messageID))) {
    unconfirmedParts.delete(messageID)
    endExpecting?.(false)
    return { status: "sent", earlier: true }
  }

  // Shortly after the start, stored attachments may not be loaded yet.
  await input.openBlobs(outgoing.prompt)
  await refuseTooLarge(outgoing)
  const parts = unconfirmedParts.get(messageID) ?? (await buildParts(server, directory, outgoing))
  await input.onAttempt?.(messageID)
  // The server creates the message of a command or a shell command with its own text.
  if (outgoing.mode === "normal" && !outgoing.command) show(parts)
  else sync.session.optimistic.remove({ sessionID, messageID })

  const protocol = await sdk.protocol
  undo.push(sdk.lastSentModel.track(sessionID, messageID, protocol))
  try {
    await postPrompt(server, session, { ...outgoing, messageID, parts })
  } catch (error) {
    // The response may have been lost, and a proxy returns 502 or 504 although the server continues to work.
    const status = serverErrorStatus(error)
    if (status !== undefined && status !== 502 && status !== 504) throw error
    unconfirmedParts.set(messageID, parts)
    const hasArrived = await isStored(server, session, messageID).catch(assumeNotStored)
    if (!hasArrived) return { status: "failed", error, unconfirmedID: messageID }
  }
  unconfirmedParts.delete(messageID)
  endExpecting?.(true)
  sync.session.optimistic.accept({ sessionID, messageID })
  if (protocol === "v1") void confirmSavedPrompt(server, session, messageID)
  return { status: "sent" }
}

async function refuseTooLarge({ prompt }: OutgoingPrompt) {
  if (!(await fitsIntoPrompt(prompt))) throw new PromptTooLargeError()
}

function showMessage(
  { sync }: TargetServer,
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

/** For a message that waits for its worktree. Its selected lines are looked up later, in the worktree's files. */
function partsAsWritten(outgoing: OutgoingPrompt, sessionDirectory: string) {
  const images = outgoing.prompt.filter(isImage).flatMap((image) => {
    const { url } = image.blob
    return url ? [{ ...image, url }] : []
  })
  return buildRequestParts({ ...outgoing, images, sessionDirectory })
}

async function buildParts(server: TargetServer, directory: string, outgoing: OutgoingPrompt) {
  const { client } = server.sdk
  const [context, images] = await Promise.all([
    findSelectedLines(outgoing.context, async (path) => textOfFile((await client.file.read({ path, directory })).data)),
    readImages(server, outgoing)
  ])
  return buildRequestParts({ ...outgoing, context, images, sessionDirectory: directory })
}

const readImages = ({ sdk }: TargetServer, { prompt }: OutgoingPrompt) =>
  Promise.all(
    prompt.filter(isImage).map(async (image) => ({
      ...image,
      sourcePath: image.sourcePath && pathOnServer(sdk.server, image.sourcePath),
      url: await attachmentUrl(image)
    }))
  )

function assumeNotStored(error: unknown) {
  console.warn("Could not ask whether the message has arrived", error)
  return false
}

/**
 * The event with the message's model is lost if the event stream was interrupted. This waits for the event first,
 * because the response to the request contains all attachments.
 */
async function confirmSavedPrompt({ sdk }: TargetServer, session: SessionAddress, messageID: string) {
  await sleep(EVENT_LIMIT_MS, undefined)
  if (!sdk.lastSentModel.tracks(messageID)) return
  try {
    const { info } = (await sdk.client.session.message({ ...session, messageID })).data
    if (info.role === "user") sdk.lastSentModel.confirm(info.id, info.sessionID, info.model)
  } catch (error) {
    console.warn("Could not confirm the model of the sent message", error)
  }
}
