// Reports the tool calls of the open session to the workbench. Their cards can't do this: only rows near the view are
// mounted, and each is mounted again when it scrolls back into view.

import { type Accessor, createEffect, untrack } from "solid-js"
import { recordOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import type { ToolProgressEvent } from "#renderer/platform/event/tool.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"
import { lambrekDocumentType } from "#renderer/session/documents/document.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { metadataOf } from "#renderer/timeline/tool/call.ts"
import { isWorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { latexToolTarget, toolProgressDetail, toolResultDetail } from "#renderer/workbench/tool/announce/detail.ts"
import {
  IMPORTS,
  revealsWorkspace,
  toolPanel,
  UPLOADS,
  WRITING_CREATIONS
} from "#renderer/workbench/tool/announce/routing.ts"
import { isScholarTool, scholarEvent } from "#renderer/workbench/tool/announce/scholar.ts"
import { firstText, isRefusal, parseOutput, progressOf } from "#renderer/workbench/tool/call.ts"
import { summarizeTool } from "#renderer/workbench/tool/summary/summary.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"

interface OpenSession {
  calls: Accessor<readonly ToolPart[]>
  /** Calls that ended before this time count as announced, even if their messages are loaded later. */
  openedAt: number
  locale: Accessor<string>
}

/**
 * The ids of parts that were seen running. Their results are always announced, even if the server's clock is behind
 * ours or the user has been in another conversation. Otherwise the workbench would show the call as running forever,
 * and send the user's messages to its roundtable.
 */
const seenRunning = new Set<string>()

/** Belongs to one opening of one session. */
export function createToolAnnouncer({ calls, openedAt, locale }: OpenSession) {
  /** The last announcement for each part id. */
  const announced = new Map<string, string>()

  createEffect(() => calls().forEach(announceState))

  function announceState(part: ToolPart) {
    const { state } = part
    if (isScholarTool(part.tool)) return announceTalk(part)
    if (state.status === "error")
      return announceOnce(part, "failure", () => seenRunning.delete(part.id) && announceEnd(part))
    if (state.status === "completed")
      return announceOnce(part, `result ${state.output}`, () => announceOutcome(part, state))
    seenRunning.add(part.id)

    if (part.tool === "quorvel_browser") {
      const id = firstText(metadataOf(part)["browser_request"])
      if (id) announceOnce(part, id, () => sendEvent("quorvel:browser-request", { id, sessionID: part.sessionID }))
      return
    }
    const progress = progressEvent(part, state.status, untrack(locale))
    if (progress) announceOnce(part, JSON.stringify(progress), () => sendEvent("quorvel:tool-progress", progress))
  }

  /** The page of a talk stays open while the talk is running, and the user can join in. */
  function announceTalk(part: ToolPart) {
    const { state } = part
    const hasEnded = state.status === "completed" || state.status === "error"
    if (!hasEnded) seenRunning.add(part.id)
    else if (!seenRunning.delete(part.id) && state.time.end <= openedAt) return
    const event = scholarEvent(part)
    if (event) announceOnce(part, JSON.stringify(event), () => sendEvent("quorvel:scholar-open", event))
  }

  function announceOnce({ id }: ToolPart, content: string, announce: () => void) {
    if (announced.get(id) === content) return
    announced.set(id, content)
    untrack(announce)
  }

  function announceOutcome(part: ToolPart, { output, time }: { output: string; time: { end: number } }) {
    linkCreatedDocument(part)
    if (seenRunning.delete(part.id) || time.end > openedAt) announceResult(part, parseOutput(output), locale())
  }
}

function progressEvent(part: ToolPart, status: "pending" | "running", locale: string): ToolProgressEvent | undefined {
  const { tool, state } = part
  const module = toolPanel(tool, state.input)
  // An import may still be refused, or wait for the user to select files.
  if (!isWorkspaceModule(module) || !revealsWorkspace(tool, state.input) || IMPORTS.has(tool)) return undefined
  const detail = toolProgressDetail(tool, state.input)
  const { steps, taskID = detail.taskID } = progressOf(metadataOf(part))
  return { ...detail, ...identityOf(part, locale), module, status, steps, taskID }
}

function announceResult(part: ToolPart, output: unknown, locale: string) {
  const { tool, state } = part
  if (didNothing(tool, output)) return announceEnd(part)
  if (UPLOADS.has(tool)) return sendEvent("quorvel:tool-end", { module: "knowledge" })
  if (!revealsWorkspace(tool, state.input)) return
  sendEvent("quorvel:tool-result", {
    ...toolResultDetail(tool, state.input, output),
    ...identityOf(part, locale),
    summary: summarizeTool(tool, output, locale)
  })
}

function didNothing(tool: string, output: unknown) {
  const { imported, applied } = recordOf(output)
  if (IMPORTS.has(tool)) return imported === false
  // The project may not exist at all.
  if (tool === "quorvel_latex_edit") return isRefusal(output)
  return tool === "quorvel_ppt_edit" && applied !== true
}

/** Ends the activity of calls without a result, which the workbench would otherwise show as running. */
function announceEnd({ tool, state }: ToolPart) {
  if (revealsWorkspace(tool, state.input)) sendEvent("quorvel:tool-end", { module: toolPanel(tool, state.input) })
}

const identityOf = ({ id, sessionID, tool, state }: ToolPart, locale: string) => ({
  sessionID,
  operationID: id,
  title: describeQuorvelTool(tool, state.input, locale)?.title ?? tool
})

/** Links created documents even if no window was showing the session at that time. */
function linkCreatedDocument(part: ToolPart) {
  const created = createdDocument(part)
  if (!created) return
  const { module, id = "", ...description } = created
  const listed = SessionDocumentRegistry.sessionDocuments(part.sessionID)
  if (listed.some((item) => item.id === id && item.generated)) return
  SessionDocumentRegistry.recordSessionDocument(part.sessionID, module, id, { ...description, generated: true })
}

function createdDocument(part: ToolPart) {
  const output = finishedTool(part)?.json()
  const { created, document_id, title, doc_type } = recordOf(output)
  if (WRITING_CREATIONS.has(part.tool)) {
    const description = { title: firstText(title), docType: lambrekDocumentType(doc_type) }
    return created === true ? { module: "writing", id: firstText(document_id), ...description } : undefined
  }
  if (toolPanel(part.tool, part.state.input) !== "latex") return undefined
  const { workspaceIntent, projectID } = latexToolTarget(part.tool, part.state.input, output)
  return workspaceIntent === "create" ? { module: "latex", id: projectID, title: firstText(title) } : undefined
}
