// The knowledge bases that the agent may search, and the selected writing document. Both apply to every conversation
// that has no choice of its own.

import { existsSync } from "node:fs"
import { join } from "node:path"
import { FILE_LIMIT, type KnowledgeSelection } from "#common/cloud/knowledge.ts"
import { isUUID, type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { readRecord } from "#desktop/cloud/conversation/record.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { files, isResourceID, knowledge } from "#desktop/cloud/knowledge/collections.ts"
import { writePrivateJson } from "#desktop/cloud/private-file.ts"
import { load, locked, status } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const MAX_COLLECTIONS = 1000
const VERSION = 3
/** In older versions, the collections were chosen by the program, so they are ignored. */
const OLDEST_WITH_COLLECTIONS = 2
const DEFAULT_SELECTION: KnowledgeSelection = { collections: [], documents: [], auto: true }
/** Used when the file is damaged. It allows nothing, because the user may have excluded a knowledge base. */
const LOST_SELECTION: KnowledgeSelection = { collections: [], documents: [], auto: false, isLost: true }

/** Returns the selection, or saves it if `next` is given. All ids must belong to the account. */
export async function clientSelection(cloud: Cloud, next?: KnowledgeSelection): Promise<KnowledgeSelection> {
  const { userID } = await status(cloud)
  if (!next) return withChoice(cloud, userID, "selection", async (choice) => savedSelection(await choice.read()))

  const selection = parseSelection(next)
  const [bases, uploaded] = await Promise.all([knowledge(cloud, { userID }), files(cloud, { userID })])
  const hasAll = (rows: { id: string }[], ids: string[]) =>
    ids.every((selectedID) => rows.some(({ id }) => id === selectedID))
  if (!hasAll(bases, selection.collections) || !hasAll(uploaded, selection.documents))
    throw new Error("Resource unavailable")
  return withChoice(cloud, userID, "selection", async (choice) => {
    const { auto, ...lists } = selection
    await choice.write({ version: VERSION, selection: { ...lists, ...(auto && { auto }) } })
    return selection
  })
}

/** Returns the id of the selected writing document, or saves it if `next` is given. Null clears it. */
export async function writingSelection(cloud: Cloud, next?: string | null) {
  const { userID } = await status(cloud)
  if (next !== undefined && next !== null) {
    if (!isUUID(next)) throw new Error("Lambrek文稿 ID 无效")
    await ecosystem(cloud, "writing.document", { document_id: next }, { userID })
  }
  return withChoice(cloud, userID, "writing-selection", async (choice) => {
    if (next === undefined) return optionalText((await choice.read())?.["documentID"])
    await choice.write({ documentID: next })
    return next ?? undefined
  })
}

function parseSelection(value: unknown): KnowledgeSelection {
  const { collections, documents, auto } = recordOf(value)
  return {
    collections: auto === true ? [] : idsOf(collections, MAX_COLLECTIONS),
    documents: idsOf(documents, FILE_LIMIT),
    auto: auto === true
  }
}

function idsOf(value: unknown, maxLength: number): string[] {
  if (Array.isArray(value) && value.length <= maxLength && value.every(isResourceID)) return [...new Set(value)]
  throw new Error("Invalid resource selection")
}

function savedSelection(record: JsonRecord | undefined) {
  if (!record) return LOST_SELECTION
  const { version, selection: saved } = record
  if (saved === undefined) return DEFAULT_SELECTION
  const isCurrent = version === VERSION || version === OLDEST_WITH_COLLECTIONS
  try {
    return parseSelection(isCurrent ? saved : { documents: recordOf(saved)["documents"], auto: true })
  } catch (error) {
    console.warn("The saved choice of knowledge bases can't be used", error)
    return LOST_SELECTION
  }
}

interface Choice {
  /** Returns an empty record if this account has made no choice, and undefined if the file is damaged. */
  read: () => Promise<JsonRecord | undefined>
  write: (members: JsonRecord) => Promise<void>
}

/** Holds the session lock, so that the main process and the plugin never write at the same time. */
function withChoice<Result>(cloud: Cloud, userID: string, name: string, work: (choice: Choice) => Promise<Result>) {
  const file = join(cloud.config.directory, `${name}.json`)
  return locked(cloud, async () => {
    if ((await load(cloud)).userID !== userID) throw new QuorvelError("account-changed", "Account changed")
    const owner = { userID, backend: cloud.backend }
    return work({
      async read() {
        const stored = await readRecord(file)
        if (stored["userID"] === undefined && existsSync(file)) return undefined
        return stored["userID"] === userID && stored["backend"] === cloud.backend ? stored : {}
      },
      write: (members) => writePrivateJson(file, { ...owner, ...members })
    })
  })
}
