// Lists the user's knowledge bases, the documents in them, and the uploaded files that belong to none.

import * as z from "zod/mini"
import { DIRECTORY_PAGE_SIZE } from "#desktop/cloud/knowledge/collections.ts"
import { askToRead, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

export const knowledge = tool({
  description: `Lists the user's knowledge bases. Search those with selected true: the others the user has taken out of this search.`,
  args: {},
  ask: () => askToRead("knowledge:list"),
  async call(_, scope) {
    const selected = await selectedBases(scope)
    // The bases that aren't selected stay in the list with selected false, so the agent can tell
    // them from ones that don't exist.
    const items = selected.all.map((base) => ({ ...base, selected: selected.ids.includes(base.id) }))
    return { items, total: items.length }
  }
})

export const files = tool({
  description: `Lists the uploaded files that belong to no knowledge base. Those with selected true the user has chosen for you to work with: read them with quorvel_content, without kb_id.`,
  args: {},
  ask: () => askToRead("knowledge:list"),
  async call(_, { client, options }) {
    // Neither request needs the other's result, so they run together, and the failure of either
    // fails the call. Files are matched with the documents of the selection; its auto setting
    // plays no part here.
    const [rows, { documents: chosen }] = await Promise.all([client.files(options), client.clientSelection()])
    return { items: rows.map((row) => ({ ...row, selected: chosen.includes(row.id) })), total: rows.length }
  }
})

export const documents = tool({
  description: `Lists the documents of a knowledge base, ${DIRECTORY_PAGE_SIZE} on a page, the root's or one folder's. kb_id comes from quorvel_knowledge.`,
  args: { kb_id: z.string(), folder_id: z.optional(z.string()), page: z.optional(z.int().check(z.minimum(1))) },
  ask: (target) => askToRead("knowledge:list", target),
  async call(target, { client, options }) {
    const { data, total, folders } = await client.documents(target, options)
    // Rounds up, so that a last page that is only partly full counts: at 20 on a page, 41
    // documents would make 3 pages, and none would make 0.
    return { items: data, total, pages: Math.ceil(total / DIRECTORY_PAGE_SIZE), folders }
  }
})

/** Returns all knowledge bases, and the ids of those that the agent may search. */
export async function selectedBases({ client, options }: ToolScope) {
  const [all, { auto, collections, isLost }] = await Promise.all([client.knowledge(options), client.clientSelection()])
  const ids = all.map(({ id }) => id)
  // With auto, every existing base is included. Otherwise the ids are filtered from the current
  // list, which drops a chosen id whose base is no longer there. isLost is handed on so that
  // search can explain an empty selection.
  return { all, isLost, ids: auto ? ids : ids.filter((id) => collections.includes(id)) }
}
