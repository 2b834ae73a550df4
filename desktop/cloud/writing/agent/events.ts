// Interprets the events of a task of the writing agent.

import { isRecord, type JsonRecord, optionalText } from "#common/json.ts"
import type { ServerEvent } from "#desktop/cloud/request/events.ts"
import { parseEventData } from "#desktop/cloud/scholar/question.ts"
import type { Progress } from "#desktop/cloud/writing/agent/progress.ts"
import { slidesGeneration } from "#desktop/cloud/writing/agent/slides.ts"

export interface TaskScope {
  conversationID: string
  taskID: string
  /** "slides" creates a slide deck. */
  taskType: string | undefined
  /** "latex" stands for a LaTeX project, anything else for a writing document. */
  editorType: string | undefined
  documentID: string | undefined
  /** Whether the backend saves changes of the deck itself. */
  persistDeckActions: boolean
}

/** Thrown when the backend ends a task with an error. */
export class WritingTaskFailure extends Error {}

const MAX_LABEL_LENGTH = 120
/** The beginnings of those error messages about slides that help the user. */
const SLIDES_REASONS = [
  "目标演示文稿已变化",
  "未能读取 PPT",
  "PPT 只接收",
  "当前草稿设为",
  "草稿页数与",
  "组装页数与",
  "逐页文案应有"
]

export function createTaskEvents(scope: TaskScope, report: Progress) {
  const { editorType, documentID, persistDeckActions } = scope
  const slides = slidesGeneration(report)
  const state = {
    /** The number of the last event. Events whose number isn't higher are repetitions. */
    sequence: 0,
    ended: false,
    chunks: [] as string[],
    usage: undefined as unknown,
    /** The number of changes that the backend has saved, and of those that it has not confirmed. */
    landed: 0,
    unlanded: 0,
    failedDeckActions: 0,
    failedSheetActions: 0,
    /** Images that the agent has asked the editor to insert. */
    figures: [] as JsonRecord[],
    /** The ids of proposed edits in a LaTeX project. */
    latexEdits: [] as string[],
    notices: [] as string[]
  }

  const step = (value: unknown) => {
    const label = optionalText(value)?.trim()
    if (label) report({ kind: "step", label: label.slice(0, MAX_LABEL_LENGTH) })
  }
  const warn = (label: string) => report({ kind: "warning", label })
  const addContent = (record: JsonRecord, data: unknown) => {
    const text = record["content"] ?? record["text"] ?? record["delta"] ?? data
    if (typeof text === "string") state.chunks.push(text)
  }

  const handlers: Record<string, (record: JsonRecord, data: unknown) => void> = {
    content: addContent,
    message: addContent,
    tool_call: ({ display_label }) => step(display_label),
    step: ({ message }) => step(message),

    usage(_, data) {
      state.usage = data
      report({ kind: "usage", label: "已收到Lambrek用量统计，结算结果需以后端账单为准" })
    },

    error({ message }) {
      const isKnown = (reason: string) =>
        scope.taskType === "slides" && SLIDES_REASONS.some((start) => reason.startsWith(start))
      const reason = optionalText(message)
      throw new WritingTaskFailure((reason && isKnown(reason) ? reason : "Lambrek任务执行失败。") + lookUpHint(scope))
    },

    chat_card(card) {
      if (!persistDeckActions) slides.consume(card)
      if (card["kind"] !== "deck_action") return
      state.unlanded++
      warn("有一项演示文稿修改未确认保存")
    },

    deck_action_failed() {
      state.failedDeckActions++
    },

    spreadsheet_action_failed() {
      state.failedSheetActions++
      warn("有一项表格操作未保存")
    },

    editor_action_landed({ kind, document_id }) {
      if (isBatchMarker(kind)) return
      if (persistDeckActions && !(kind === "deck_saved" && document_id === documentID)) return
      state.landed++
      report({ kind: "edit", label: `后端已写入第 ${state.landed} 处${placeOf(kind)}修改` })
    },

    editor_action(action) {
      const { kind, pending_edit_id: edit } = action
      if (isBatchMarker(kind)) return
      state.unlanded++
      if (editorType !== "latex" && kind === "insert_figure") state.figures.push(action)
      if (editorType === "latex" && typeof edit === "string") state.latexEdits.push(edit)
      warn(`第 ${state.unlanded} 处修改尚未由后端落地`)
    },

    request_upload() {
      state.notices.push("Lambrek Agent 请求上传材料，需要用户在编辑器内完成")
      warn("Agent 需要用户上传材料")
    }
  }

  /** Throws a `WritingTaskFailure` for an error event. */
  function consume({ name, data: text, id }: ServerEvent) {
    const number = Number(id)
    if (Number.isSafeInteger(number) && number > 0) {
      if (number <= state.sequence) return
      state.sequence = number
    }
    if (name === "__end__") state.ended = true
    if (state.ended || text.trim() === "" || text.trim() === "[DONE]") return
    const data = parseEventData(text)
    if (Object.hasOwn(handlers, name)) handlers[name]?.(isRecord(data) ? data : {}, data)
  }

  return { state, consume, slides }
}

export const lookUpHint = ({ conversationID, taskID }: Pick<TaskScope, "conversationID" | "taskID">) =>
  `用 writing.tasks 查询会话 ${conversationID} 的任务 ${taskID}，不要盲目重复提交`

/** These actions only mark the beginning and the end of a batch. */
const isBatchMarker = (kind: unknown) => kind === "begin_pending" || kind === "end_pending"

function placeOf(kind: unknown) {
  if (kind === "deck_saved") return "演示文稿"
  return optionalText(kind)?.startsWith("sheet_") ? "表格" : "文稿"
}
