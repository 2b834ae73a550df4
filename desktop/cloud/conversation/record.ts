// Stores data of a conversation in the auth directory, which the main process and the plugin share.

import { createHash } from "node:crypto"
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { type JsonRecord, parseJson, recordOf } from "#common/json.ts"
import { retryWhileInUse } from "#common/node/file-in-use.ts"
import { errorCode, writePrivateJson } from "#desktop/cloud/private-file.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface Conversation {
  userID: string
  /** The id of a session, or the key that the pages use for a draft. */
  sessionID: string
}

export type RecordKind = "latex-selection" | "latex-proposals" | "word-selection" | "session-project"

/**
 * Reads, writes and removes a record. The caller must run inside `locked`. A record of another account or conversation
 * reads as empty.
 */
export function conversationRecord(cloud: Cloud, kind: RecordKind, { userID, sessionID }: Conversation) {
  const owner = { userID, backend: cloud.backend, sessionID }
  const file = `${conversationPath(cloud, kind, owner)}.json`
  return {
    async read() {
      const stored = await readRecord(file)
      return Object.entries(owner).every(([name, value]) => stored[name] === value) ? stored : {}
    },
    write: (members: JsonRecord) => writePrivateJson(file, { ...owner, ...members }),
    remove: () => retryWhileInUse(() => rm(file, { force: true }))
  }
}

/** Returns the path without an extension. */
export const conversationPath = (cloud: Cloud, kind: RecordKind, { userID, sessionID }: Conversation) =>
  keyedPath(cloud.config.directory, kind, [cloud.backend, userID, sessionID])

export const keyedPath = (directory: string, prefix: string, key: readonly string[]) =>
  join(directory, `${prefix}-${createHash("sha256").update(JSON.stringify(key)).digest("hex")}`)

/** Returns an empty record if the file is missing or invalid. */
export async function readRecord(file: string) {
  try {
    return recordOf(parseJson(await retryWhileInUse(() => readFile(file, "utf8"))))
  } catch (error) {
    if (errorCode(error) === "ENOENT") return {}
    throw error
  }
}

export const isConversationID = (value: unknown) => typeof value === "string" && /^[\w-]{1,128}$/.test(value)
