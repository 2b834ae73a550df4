import { BILLING_LIMITS } from "#common/cloud/billing.ts"
import { isRecord } from "#common/json.ts"
import type { Message, Part } from "#common/records/message.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"

// The main process rejects the whole request if it contains an invalid id.
const ID_PATTERN = /^[\w-]{1,128}$/

/**
 * Lists the turns with the messages and cloud tasks that may have been charged. A task is assigned to the first turn
 * that names it.
 */
export function billingTurns(messages: readonly Message[], partsOf: (messageID: string) => readonly Part[]) {
  const turns = new Map<string, { id: string; taskIDs: string[]; messageIDs: string[] }>()
  const assignedTasks = new Set<string>()
  for (const message of messages) {
    if (message.role === "user") {
      turns.set(message.id, { id: message.id, taskIDs: [], messageIDs: [] })
      continue
    }
    const turn = turns.get(message.parentID)
    turn?.messageIDs.push(message.id)
    for (const task of partsOf(message.id).flatMap(taskOf)) {
      if (!assignedTasks.has(task)) turn?.taskIDs.push(task)
      assignedTasks.add(task)
    }
  }
  return [...turns.values()].slice(-BILLING_LIMITS.turns).map(({ id, taskIDs, messageIDs }) => ({
    id,
    taskIDs: taskIDs.slice(0, BILLING_LIMITS.tasks),
    messageIDs: messageIDs.slice(0, BILLING_LIMITS.messages)
  }))
}

/** Returns the id of the cloud task that a tool has started, or an empty list. */
export function taskOf(part: Part) {
  const tool = finishedTool(part)
  const output = tool?.output.includes('"task_id"') && tool.json()
  const id = isRecord(output) && output["task_id"]
  return typeof id === "string" && ID_PATTERN.test(id) ? [id] : []
}
