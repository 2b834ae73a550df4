// Tells the model with the next prompt what has become of its proposed edits. It would take them for pending.

import type { KestruneClient } from "#common/client/client.ts"
import { generateID } from "#common/identifier.ts"
import { type JsonRecord, optionalText } from "#common/json.ts"
import type { Part, UserMessage } from "#common/records/message.ts"
import { cutText, recordsOf } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { type Conversation, conversationPath, conversationRecord } from "#desktop/cloud/conversation/record.ts"
import { editOf, type ProposedEdit } from "#desktop/cloud/latex/reverted-edits.ts"
import { withLock } from "#desktop/cloud/lock.ts"
import { pendingIn, proposalsIn, readEdits, TIMEOUT_MS } from "#desktop/plugin/tool/latex/proposed-edits.ts"
import type { ToolScope } from "#desktop/plugin/tool/tool.ts"

const KIND = "latex-proposals"
const MAX_EDITS = 80
const MAX_QUOTES = 8
const QUOTED_LENGTH = 40

/** Never throws: the edits are already proposed, and after a failed call the model would propose them again. */
export async function rememberProposal(
  { client, context, options }: ToolScope,
  projectID: string,
  receipt: JsonRecord
) {
  const edits = pendingIn(receipt, projectID)
  const conversation = { userID: options.userID, sessionID: context.sessionID }
  await update(client, conversation, async (earlier) => [...earlier, ...edits]).catch(logFailure)
}

const DECISIONS = {
  accepted:
    "These edits that you proposed were accepted and written to the files, where the user may have changed them",
  rejected: "The user has rejected these edits that you proposed",
  stale: "These edits that you proposed were not applied, because their place in the file had changed"
}

/** Adds a note about newly decided edits to the prompt. If they don't arrive in time, the next prompt asks again. */
export async function reportDecisions(
  client: QuorvelClient,
  server: KestruneClient,
  prompt: { message: UserMessage; parts: readonly Part[] }
) {
  const { id: messageID, sessionID } = prompt.message
  // A note for the user doesn't reach the model.
  if (prompt.parts.every((part) => part.type === "text" && part.ignored)) return
  const identity = await client.status().catch(() => undefined)
  if (!identity?.userID) return
  const conversation = { userID: identity.userID, sessionID }
  try {
    const record = await conversationRecord(client, KIND, conversation).read()
    const copied = record["edits"] === undefined ? await proposalsInCopy(server, sessionID) : []
    if (copied.length > 0) await update(client, conversation, async () => copied)
    else if (editsIn(record).length === 0) return
    let decided: JsonRecord[] = []
    const options = { userID: identity.userID, signal: AbortSignal.timeout(TIMEOUT_MS) }
    await update(client, conversation, async (edits) => {
      decided = (await readEdits(client, options, edits)).filter(({ status }) => status !== "pending")
      return edits.filter(({ id }) => !decided.some((edit) => edit["id"] === id))
    })
    const lines = Object.entries(DECISIONS).flatMap(([decision, sentence]) => {
      const edits = decided.filter(({ status }) => status === decision)
      return edits.length === 0 ? [] : [`${sentence}: ${describeEdits(edits)}`]
    })
    if (lines.length === 0) return
    const text = `<system-reminder>${lines.join("\n")}</system-reminder>`
    prompt.parts = [
      ...prompt.parts,
      { id: generateID("part"), sessionID, messageID, type: "text", text, synthetic: true }
    ]
  } catch (error) {
    logFailure(error)
  }
}

/** The conversations that are known not to be copies. */
const originals = new Set<string>()
/** How many of the newest messages of a copy are searched for proposals. */
const MAX_SEARCHED = 1000

/** Returns the proposals in a copied conversation. It has no record of its own when it goes on. */
async function proposalsInCopy(server: KestruneClient, sessionID: string): Promise<ProposedEdit[]> {
  if (originals.has(sessionID)) return []
  originals.add(sessionID)
  const [session, newest] = await Promise.all([
    server.session.get({ sessionID }),
    server.session.messages({ sessionID, limit: 1, brief: true })
  ])
  const hasOwnMessages = (newest.data?.[0]?.info.time.created ?? Infinity) > (session.data?.time.created ?? 0)
  if (hasOwnMessages) return []
  const { data: messages = [] } = await server.session.messages({ sessionID, limit: MAX_SEARCHED, brief: true })
  return messages.flatMap(({ parts }) => parts.flatMap(proposalsIn))
}

const editsIn = (record: JsonRecord) => recordsOf(record["edits"]).map(editOf)

const logFailure = (error: unknown) => console.warn("The user's decisions on proposed edits are not known", error)

function update(
  client: QuorvelClient,
  conversation: Conversation,
  change: (edits: ProposedEdit[]) => Promise<ProposedEdit[]>
) {
  const record = conversationRecord(client, KIND, conversation)
  const lock = `${conversationPath(client, KIND, conversation)}.lock`
  const busyError = () => new Error("The list of proposed edits is in use")
  return withLock(lock, { waitMs: TIMEOUT_MS, busyError }, async () =>
    record.write({ edits: (await change(editsIn(await record.read()))).slice(-MAX_EDITS) })
  )
}

function describeEdits(edits: readonly JsonRecord[]) {
  const others = edits.length - MAX_QUOTES
  return [...edits.slice(0, MAX_QUOTES).map(describeEdit), ...(others > 0 ? [`${others} others`] : [])].join("; ")
}

function describeEdit({ path, old_text, new_text }: JsonRecord) {
  const [kind, text] = new_text ? ["", optionalText(new_text)] : ["the deletion of ", optionalText(old_text)]
  const line = (text ?? "").trim().replace(/\s+/g, " ")
  const quote = line.length > QUOTED_LENGTH ? `${cutText(line, QUOTED_LENGTH)}…` : line
  return `${kind}"${quote}" in ${path}`
}
