// Creates conversations for the cloud's agents, and checks who may continue one.

import { readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { isUUID, parseJson, recordOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { postWithSession } from "#desktop/cloud/scholar/post.ts"
import { type CloudSession, load, locked } from "#desktop/cloud/session/saved.ts"
import { accountBase, type Cloud } from "#desktop/cloud/settings.ts"

export interface Discussion {
  kind: "chat" | "roundtable"
  /** The scholars' ids. */
  scholars: readonly string[]
}

const TITLE_LENGTH = 40

export async function createConversation(
  cloud: Cloud,
  session: CloudSession,
  prompt: string,
  { source, signal }: { source?: string; signal?: AbortSignal | undefined } = {}
) {
  const { authURL, publicKey } = cloud.config
  if (!authURL || !publicKey) throw new Error("Quorvel会话服务尚未配置")
  const title = Array.from(prompt.replace(/\s+/g, " ")).slice(0, TITLE_LENGTH).join("") || "新对话"
  const response = await postWithSession(cloud, session, `${accountBase(authURL)}/rest/v1/conversations?select=id`, {
    payload: { user_id: session.userID, title, ...(source && { source }) },
    headers: { apikey: publicKey, Prefer: "return=representation" },
    signal
  })
  if (!response.ok) {
    discardBody(response)
    throw new Error("无法创建Quorvel会话")
  }
  const id = recordsOf(parseJson(await response.text()))[0]?.["id"]
  // Checked because it becomes a part of a route and of a file name.
  if (!isUUID(id)) throw new Error("Quorvel未返回会话标识")
  return id
}

/**
 * Checks that a conversation is continued with the same scholars and the same account. They are stored in a file of the
 * auth directory, which is written here for a new conversation.
 */
export function ensureDiscussionScope(
  cloud: Cloud,
  session: CloudSession,
  { kind, scholars }: Discussion,
  conversation: { id: string; isNew: boolean },
  signal?: AbortSignal
) {
  const file = join(cloud.config.directory, `scholar-conversation-${conversation.id}.json`)
  const scope = { backend: cloud.backend, userID: session.userID, kind, identities: scholars.toSorted() }
  return locked(
    cloud,
    async () => {
      signal?.throwIfAborted()
      const { userID, generation } = await load(cloud)
      if (userID !== session.userID || generation !== session.generation)
        throw new QuorvelError("account-changed", "账号已切换，讨论未提交")
      if (conversation.isNew) return writeFile(file, JSON.stringify(scope), { mode: 0o600, flag: "wx" })
      const storedScope = recordOf(parseJson(await readFile(file, "utf8").catch(() => "")))
      if (JSON.stringify(storedScope) !== JSON.stringify(scope))
        throw new Error(
          "该会话未绑定当前账号及这些学者，请不传 conversation_id 新建对话；不要混用普通对话或其他学者的会话"
        )
    },
    signal
  )
}
