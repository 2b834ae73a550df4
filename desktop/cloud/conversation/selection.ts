// The LaTeX file and the Word document that a conversation works on. The latest choice wins, even if an earlier one is
// verified after it.

import { randomUUID } from "node:crypto"
import { isUUID, optionalText, recordOf } from "#common/json.ts"
import type { LatexSelection } from "#common/latex/records.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"
import { conversationRecord, isConversationID, type RecordKind } from "#desktop/cloud/conversation/record.ts"
import { latexRead } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import { locked } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface SelectionKind<Value> {
  name: RecordKind
  member: string
  /** Whether the previous choice stays valid while the next one is verified, and if that fails. */
  keepsPrevious: boolean
  /** The error messages for an account other than the expected one, and for one that changed during the operation. */
  otherUser: string
  changedUser: string
  /** Throws if the value is invalid. */
  parse: (value: unknown) => Value
  verify: (cloud: Cloud, value: Value, userID: string) => Promise<unknown>
}

const WORD_CHECK_TIMEOUT_MS = 15_000

const LATEX: SelectionKind<LatexSelection> = {
  name: "latex-selection",
  member: "selection",
  keepsPrevious: true,
  otherUser: "Account changed",
  changedUser: "Account changed",
  parse(value) {
    const { projectID, path, ...rest } = recordOf(value)
    ecosystemRequest("latex.read", { project_id: projectID, path })
    return { projectID: String(projectID), path: String(path), ...rest }
  },
  verify: (cloud, { projectID, path }, userID) => latexRead(cloud, projectID, path, { userID })
}

const WORD: SelectionKind<string> = {
  name: "word-selection",
  member: "documentID",
  keepsPrevious: false,
  otherUser: "账号已切换或未登录",
  changedUser: "账号已切换",
  parse(value) {
    if (!isUUID(value)) throw new Error("Lambrek文稿编号无效")
    return value
  },
  verify: (cloud, id, userID) =>
    request(cloud, "GET", `/writing/documents/${id}`, { userID, timeoutMs: WORD_CHECK_TIMEOUT_MS })
}

/**
 * Returns the selection, or sets it if `next` is given; null clears it. Returns undefined if a later call has replaced
 * the choice.
 */
export async function latexSelection(cloud: Cloud, sessionID: string, next?: LatexSelection | null, userID?: string) {
  if (optionalText(sessionID)?.trim()) return select(cloud, LATEX, sessionID, next, userID)
  if (next !== undefined) throw new Error("LaTeX 选择缺少会话编号")
  return undefined
}

/** Does the same as `latexSelection` for the id of a Word document. */
export async function wordSelection(cloud: Cloud, sessionID: string, next?: string | null, userID?: string) {
  if (!isConversationID(sessionID)) throw new Error("Lambrek文稿选择缺少有效聊天编号")
  if (next !== undefined && next !== null) WORD.parse(next)
  return select(cloud, WORD, sessionID, next, userID)
}

async function select<Value>(
  cloud: Cloud,
  kind: SelectionKind<Value>,
  sessionID: string,
  next: Value | null | undefined,
  expected: string | undefined
) {
  // The turn orders writes within this process, so it must be taken before the first `await`. The revision orders
  // writes of different processes.
  const isLatest = next === undefined ? undefined : takeTurn(cloud, `${kind.name} ${sessionID}`)
  const userID = await signedInUser(cloud, expected, kind.otherUser)
  const record = conversationRecord(cloud, kind.name, { userID, sessionID })
  const asUser = <Result>(work: () => Promise<Result>) =>
    locked(cloud, () => signedInUser(cloud, userID, kind.changedUser).then(work))

  if (!isLatest) {
    const stored = (await asUser(record.read))[kind.member]
    return stored ? kind.parse(stored) : undefined
  }

  if (next === null) {
    // An earlier choice that is still being verified no longer finds its revision.
    await asUser(async () => isLatest() && record.remove())
    return undefined
  }

  const value = kind.parse(next)
  const revision = randomUUID()
  const isReserved = await asUser(async () => {
    if (!isLatest()) return false
    const previous = kind.keepsPrevious ? (await record.read())[kind.member] : null
    await record.write({ revision, [kind.member]: previous ?? null })
    return true
  })
  if (!isReserved) return undefined
  await kind.verify(cloud, value, userID)

  return asUser(async () => {
    if ((await record.read())["revision"] !== revision || !isLatest()) return undefined
    await record.write({ revision, [kind.member]: value })
    return value
  })
}

function takeTurn({ selectionTurns: turns }: Cloud, key: string) {
  const turn = (turns.get(key) ?? 0) + 1
  turns.set(key, turn)
  return () => turns.get(key) === turn
}
