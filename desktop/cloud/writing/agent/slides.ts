// Follows the creation of a slide deck, and checks at the end whether it was saved.

import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"
import { checkpointDraft, type SlidesDraft } from "#desktop/cloud/writing/agent/draft.ts"
import type { Progress } from "#desktop/cloud/writing/agent/progress.ts"

type SlidesResult =
  | { status: "awaiting_confirmation"; stage: Stage; message: string; draft: SlidesDraft }
  | { status: "unconfirmed"; stage: Stage | undefined; message: string; generated_document_id?: string }
  | { status: "saved"; pages: number; message: string }

type Stage = "outline" | "text" | "cover" | "deck"

interface Deck extends CallOptions {
  /** Whether the task was to create slides. */
  requested: boolean
  /**
   * A receipt must name this very document. While this is undefined, no receipt can match, and the
   * result is "unconfirmed".
   */
  documentID: string | undefined
  requestedPages: number | undefined
}

/**
 * The keys are typed as unknown so that a card's unchecked "kind" can be looked up directly. Two
 * kinds share the stage "cover", so going from one to the other reports no second step.
 */
const STAGES = new Map<unknown, { stage: Stage; label: string; progress: string }>([
  ["slides_outline", { stage: "outline", label: "大纲", progress: "正在拟定演示文稿大纲" }],
  ["slides_text", { stage: "text", label: "逐页文案", progress: "正在撰写逐页文案" }],
  ["slides_cover", { stage: "cover", label: "封面", progress: "正在设计封面" }],
  ["slides_hero", { stage: "cover", label: "封面", progress: "正在设计封面" }],
  ["slides_deck", { stage: "deck", label: "整稿", progress: "正在组装演示文稿" }]
])
/**
 * Completes the messages passed to "unconfirmed", which is why those end in a comma.
 */
const DO_NOT_RESUBMIT = "不要自动重新提交。"
const READ_TIMEOUT_MS = 15_000

/**
 * Holds the state of one task in two variables: "consume" updates them card by card, and "finish"
 * judges them once the events are over.
 */
export function slidesGeneration(report: Progress) {
  let last: { stage: Stage; label: string; draft: SlidesDraft | undefined } | undefined
  let receipt: { documentID: string; pages: unknown; requestedPages: unknown } | undefined

  function consume(card: JsonRecord) {
    const stageInfo = STAGES.get(card["kind"])
    // The first receipt is final: cards that come after it change neither the receipt nor the last
    // stage.
    if (card["stale"] || receipt || !stageInfo) return
    const { stage, label, progress } = stageInfo
    // Compares with the previous accepted card, so several cards of one stage in a row report a
    // single step.
    if (stage !== last?.stage) report({ kind: "step", label: progress })

    const isReady = !card["loading"] && !card["error"]
    const continuesAutomatically = card["run_mode"] === "auto" || card["_submittedAction"] === "auto_submit"
    const needsConfirmation = isReady && stage !== "deck" && !continuesAutomatically
    // Replaced on every accepted card. A draft is therefore dropped as soon as a later card is
    // loading, in error or continues by itself.
    last = { stage, label, draft: needsConfirmation ? checkpointDraft(card) : undefined }

    const documentID = optionalText(card["deck_doc_id"])
    if (stage !== "deck" || !isReady || !documentID) return
    receipt = { documentID, pages: card["n_slides"], requestedPages: card["requested_pages"] }
    report({ kind: "step", label: "演示文稿已组装，正在核对保存" })
  }

  async function finish(cloud: Cloud, deck: Deck): Promise<SlidesResult | undefined> {
    // Without a slides card and without a request for slides, the task had nothing to do with a
    // deck, and the result gets no slides entry.
    if (!last && !deck.requested) return undefined
    const unconfirmed = (message: string, details = {}): SlidesResult => ({
      status: "unconfirmed",
      stage: last?.stage,
      message: message + DO_NOT_RESUBMIT,
      ...details
    })

    // A waiting draft is an expected stop, so it is checked before the missing receipt is treated
    // as unconfirmed.
    if (!receipt && last?.draft) {
      const message = `演示文稿${last.label}已就绪，尚未组装。确认后可从当前草稿继续。`
      return { status: "awaiting_confirmation", stage: last.stage, message, draft: last.draft }
    }
    if (!receipt) return unconfirmed("未收到演示文稿的最终组装回执。请核对原任务状态和目标文稿，")
    if (receipt.documentID !== deck.documentID)
      return unconfirmed("组装回执未匹配本次目标文稿，不能确认已写入。请核对原任务和回执中的文稿，", {
        generated_document_id: receipt.documentID
      })

    const pages = await countPages(cloud, receipt.documentID, deck)
    // The caller's number takes precedence over the one in the receipt. With 10 requested and 12
    // stored pages, the deck counts as unconfirmed even if the receipt also says 12.
    const requested = deck.requestedPages ?? receipt.requestedPages
    // The number of pages is optional.
    if (pages > 0 && Number.isSafeInteger(requested) && pages !== requested)
      return unconfirmed(`目标文稿目前有 ${pages} 页，与要求的 ${requested} 页不符。请核对原文稿，`)
    // Zero pages can also mean that the read failed, so it isn't taken as proof of an empty deck.
    // A receipt without a whole number of pages is accepted as long as the document has some.
    if (pages === 0 || (Number.isSafeInteger(receipt.pages) && pages !== receipt.pages))
      return unconfirmed("收到演示文稿组装回执，但未能核对目标文稿的页数。请核对原文稿，")
    return { status: "saved", pages, message: `已生成并保存 ${pages} 页演示文稿。` }
  }

  return { consume, finish }
}

/** Returns 0 if the document is no deck or can't be read. */
async function countPages(cloud: Cloud, id: string, { signal, userID }: CallOptions) {
  const options = { signal, userID, timeoutMs: READ_TIMEOUT_MS }
  const answer = await request(cloud, "GET", `/writing/documents/${encodeURIComponent(id)}`, options).catch(
    (error: unknown) => {
      // A cancelled call must end here with the abort, or it would look like a deck that can't be
      // read.
      signal?.throwIfAborted()
      console.warn("The pages of a new deck could not be counted", error)
    }
  )
  const document = recordOf(recordOf(answer)["document"])
  if (document["id"] !== id || document["doc_type"] !== "deck") return 0
  const { slides, body } = recordOf(document["content_json"])
  // A deck stores its pages either as a plain list or as a body with an order and a table of
  // pages. The list wins if both exist.
  if (Array.isArray(slides)) return slides.length
  const { pageOrder, pages } = recordOf(body)
  // One name in the order without its own entry in the table makes the whole count 0, so a
  // half-written deck isn't reported as saved.
  const isPage = (name: unknown) => typeof name === "string" && Object.hasOwn(recordOf(pages), name)
  return Array.isArray(pageOrder) && pageOrder.every(isPage) ? pageOrder.length : 0
}
