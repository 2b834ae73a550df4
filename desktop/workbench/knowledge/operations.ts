// The handlers for requests about knowledge bases.

import type { KNOWLEDGE_REQUESTS } from "#common/bridge/knowledge.ts"
import type { KnowledgeOriginal } from "#common/cloud/knowledge.ts"
import { optionalText } from "#common/json.ts"
import { firstText } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { FIND_PAGE_SIZE, resourceHit } from "#desktop/cloud/knowledge/search.ts"
import { resourceProgress } from "#desktop/cloud/knowledge/upload.ts"
import { bytesOf, discardBody } from "#desktop/cloud/request/stream.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { browseMarket, listMarket } from "#desktop/workbench/knowledge/market.ts"
import { collectionOf, documentOf, fileOf, folderOf } from "#desktop/workbench/knowledge/rows.ts"
import { isPdf } from "#desktop/workbench/latex/pdf.ts"
import { resultOf, runAsAccount, type SignedIn } from "#desktop/workbench/run-as-account.ts"
import { translateLocalMessage } from "#desktop/workbench/translate-local-message.ts"

interface KnowledgeRuntime extends SignedIn {
  client: QuorvelClient
}

/** The limit for uploads. */
const MAX_ORIGINAL_BYTES = 100 * 1024 * 1024
/**
 * Two minutes, as an original can be large.
 */
const ORIGINAL_TIMEOUT_MS = 120_000

/**
 * Takes the runtime as a promise, so the handlers can be registered before the client exists; each
 * request waits for it. The two wrappers drop the first argument of a request, which the work
 * doesn't need, and pass on the rest.
 */
export function knowledgeOperations(pendingRuntime: Promise<KnowledgeRuntime>) {
  const serve =
    <Values extends unknown[], Value>(
      work: (client: QuorvelClient, options: { userID: string }, ...values: Values) => Promise<Value>
    ) =>
    async (_: unknown, ...values: Values) => {
      const runtime = await pendingRuntime
      // The user ID comes from the account confirmed for this run, and the work hands it on with
      // its requests, which ties them to that account.
      return runAsAccount(runtime, ({ userID }) => work(runtime.client, { userID }, ...values))
    }

  /** For the market, which doesn't depend on the account, so the sign-in isn't confirmed first. */
  const serveMarket =
    <Values extends unknown[], Value>(work: (client: QuorvelClient, ...values: Values) => Promise<Value>) =>
    async (_: unknown, ...values: Values) => {
      const { client } = await pendingRuntime
      // A thrown error, such as that for an invalid page, becomes a failed result here.
      return resultOf(() => work(client, ...values))
    }

  // The keys are the names of the requests. "satisfies" makes the compiler demand a handler for
  // each knowledge request, while the parameters of the functions are inferred from the contract.
  return {
    "quorvel.resources.library": serve(async (client, options) => {
      // The three reads don't depend on each other. If one fails, the library fails as a whole, so
      // the page never shows a partial one.
      const [bases, files, selection] = await Promise.all([
        client.knowledge(options),
        client.files(options),
        client.clientSelection()
      ])
      return { knowledge: bases.map(collectionOf), files: files.map(fileOf), selection }
    }),
    "quorvel.resources.select": serve((client, _, selection) => client.clientSelection(selection)),
    "quorvel.resources.find": serve(async (client, options, query) => {
      const { items, total, total_pages, message } = await client.find(query, options)
      // The service may leave out the totals. The hits of this page are then counted, and the
      // number of pages follows from that count.
      const found = typeof total === "number" ? total : items.length
      const pages = typeof total_pages === "number" ? total_pages : Math.ceil(found / FIND_PAGE_SIZE)
      return {
        hits: items.map(resourceHit),
        total: found,
        page: query.page,
        pages,
        message: translateLocalMessage(firstText(message))
      }
    }),
    "quorvel.resources.browse": serve(async (client, options, kb_id, folder_id, page) => {
      const { folders, data, total } = await client.documents({ kb_id, folder_id, page }, options)
      return { folders: folders.map(folderOf), documents: data.map(documentOf), total }
    }),
    "quorvel.resources.read": serve(async (client, options, kb_id, document, folder_id, page) => {
      // One document is asked for, so its row is the first. With no row, the content below is
      // empty.
      const [row] = await client.content([document], { kb_id, folder_id, page }, options)
      const content = optionalText(row?.["content"])
      // Empty text is an error, which is also how a page after the last one is reported.
      if (!content) throw new Error("The document has no parsed text")
      return { content, truncated: row?.["truncated"] === true }
    }),
    "quorvel.resources.original": serve(async (client, options, target) => {
      // The address is requested for the account, but the fetch itself gets no account options.
      const response = await client.send(await addressOf(client, target, options), {}, ORIGINAL_TIMEOUT_MS)
      if (!response.ok) {
        // The body of a refused answer is not needed, so it is discarded before the error is
        // thrown.
        discardBody(response)
        throw new Error(`The original could not be fetched (HTTP ${response.status})`)
      }
      // The limit applies while reading, and the bytes themselves decide whether it is a PDF.
      // Other files succeed with an empty object, so the page can tell "not a PDF" from "could not
      // be fetched".
      const bytes = await bytesOf(response, MAX_ORIGINAL_BYTES, "The original is too large to be shown")
      // Copied, because a small buffer is a view of Node's shared pool, which would be sent to the page as a whole.
      return isPdf(bytes) ? { pdf: new Uint8Array(bytes) } : {}
    }),
    "quorvel.resources.add": serve(async (client, options, kb_id, { name, bytes }) => {
      // Returns nothing, so the task IDs of the upload don't reach the page from here.
      await client.upload([{ name, data: new Blob([bytes]) }], { kb_id }, options)
    }),
    "quorvel.resources.remove": serve(async (client, options, doc_id) => {
      // The spread carries the user ID next to the payload.
      await client.request("POST", "/knowledgebase/doc/delete", { ...options, payload: { doc_id } })
    }),
    "quorvel.resources.progress": serve(async (client, options, uploads) =>
      resourceProgress(await client.progress(uploads, options), uploads).map((upload) => ({
        ...upload,
        message: translateLocalMessage(upload.message)
      }))
    ),

    "quorvel.market.list": serveMarket(listMarket),
    "quorvel.market.browse": serveMarket(browseMarket)
  } satisfies Pick<Handlers, keyof typeof KNOWLEDGE_REQUESTS>
}

/**
 * A target with an identifier names a public document; otherwise the knowledge base and the
 * document's ID together locate it.
 */
const addressOf = (client: QuorvelClient, target: KnowledgeOriginal, options: { userID: string }) =>
  "identifier" in target
    ? client.publicDownloadURL(target.identifier, options)
    : client.downloadURL(target.kb, target.doc, "original", options)
