// Runs the backend's own editing operations on LaTeX projects and Word documents. There is no fallback if the backend
// lacks them.

import { isRecord, isUUID, type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

type NativeCatalog = JsonRecord & { operations: (JsonRecord & { name: string })[] }

/** The request is sent unchanged. */
type NativeRequest = JsonRecord & {
  request_id: string
  operations: readonly { operation: string; arguments: unknown }[]
}

interface Editor {
  catalogRoute: string
  approval: string
  route: (id: string) => string
  isReceipt: (answer: JsonRecord, id: string) => boolean
  messages: Record<"invalidID" | "oldCatalog" | "unavailable" | "unlisted" | "notSent" | "ignored", string>
  unconfirmed: (requestID: string) => string
}

const EXECUTE_TIMEOUT_MS = 60_000

const LATEX: Editor = {
  catalogRoute: "/latex/native-tools",
  approval: "project_review",
  route: (id) => `/latex/projects/${id}/native-tools`,
  isReceipt: ({ ok, code, message }) =>
    ok === true || (ok === false && typeof code === "string" && typeof message === "string"),
  messages: {
    invalidID: "LaTeX 项目编号无效",
    oldCatalog: "原生 LaTeX 工具目录版本不受支持",
    unavailable: "原生 LaTeX 工具暂不可用，请确认后端已升级；不会转交Lambrek写作 Agent。",
    unlisted: "后端尚不支持请求中的原生 LaTeX 操作，请确认后端已升级；不会转交Lambrek写作 Agent。",
    notSent: "账号已切换，未提交 LaTeX 操作",
    ignored: "账号已切换，忽略旧 LaTeX 回执"
  },
  unconfirmed: () => "LaTeX 工具没有返回确认回执，未确认正文写入"
}

const WORD: Editor = {
  catalogRoute: "/writing/native-tools",
  approval: "apply_then_revert",
  route: (id) => `/writing/documents/${id}/native-tools`,
  isReceipt: ({ ok, document_id, updated_at, pending, landed, batch_id }, id) =>
    ok === false ||
    (ok === true &&
      document_id === id &&
      Boolean(optionalText(updated_at)) &&
      typeof pending === "boolean" &&
      (landed === false || (landed === true && Boolean(optionalText(batch_id))))),
  messages: {
    invalidID: "Word 文稿编号无效",
    oldCatalog: "Word 原生工具目录版本不受支持",
    unavailable: "Word 原生工具暂不可用，请确认后端已升级并完成迁移；不会转交写作 Agent。",
    unlisted: "后端尚不支持请求中的 Word 操作，请升级后端；不会转交写作 Agent。",
    notSent: "账号已切换，未提交 Word 修改",
    ignored: "账号已切换，忽略旧 Word 回执"
  },
  unconfirmed: (requestID) => `Word 操作没有确认回执；请保留请求编号 ${requestID}，不要重复创建修改。`
}

export const latexNativeCatalog = readCatalog.bind(undefined, LATEX)
export const latexNativeExecute = execute.bind(undefined, LATEX)
export const wordNativeCatalog = readCatalog.bind(undefined, WORD)
export const wordNativeExecute = execute.bind(undefined, WORD)

async function readCatalog(editor: Editor, cloud: Cloud, signal?: AbortSignal) {
  try {
    const answer = await request(cloud, "GET", editor.catalogRoute, { signal })
    if (isCatalog(answer, editor)) return answer
    throw new Error(editor.messages.oldCatalog)
  } catch (cause) {
    if (signal?.aborted || (cause instanceof QuorvelError && cause.code !== "service")) throw cause
    throw new Error(editor.messages.unavailable, { cause })
  }
}

/** Runs a batch and returns the receipt, even if that is a refusal. */
async function execute(editor: Editor, cloud: Cloud, id: string, payload: NativeRequest, options: CallOptions = {}) {
  const { messages } = editor
  if (!isUUID(id)) throw new Error(messages.invalidID)
  const userID = await signedInUser(cloud, options.userID, messages.notSent)
  // The catalogue is read before each batch, to notice at once if the backend has dropped an operation.
  const availableNames = new Set((await readCatalog(editor, cloud, options.signal)).operations.map(({ name }) => name))
  if (!payload.operations.every(({ operation }) => availableNames.has(operation))) throw new Error(messages.unlisted)
  await signedInUser(cloud, userID, messages.notSent)

  const call = { payload, userID, signal: options.signal, timeoutMs: EXECUTE_TIMEOUT_MS }
  const sent = request(cloud, "POST", editor.route(id), call)
  const answer = recordOf(await sent.finally(() => signedInUser(cloud, userID, messages.ignored)))
  if (!editor.isReceipt(answer, id)) throw new Error(editor.unconfirmed(payload.request_id))
  return answer
}

function isCatalog(answer: unknown, editor: Editor): answer is NativeCatalog {
  const { version, approval, operations } = recordOf(answer)
  const isNamed = (entry: unknown) => isRecord(entry) && typeof entry["name"] === "string"
  return version === 1 && approval === editor.approval && Array.isArray(operations) && operations.every(isNamed)
}
