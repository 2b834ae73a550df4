// Which component draws the calls of a tool. A later registration replaces an earlier one, also on cards already shown.

import { type Component, createSignal, type ParentComponent } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import type { FilePart, ToolPart } from "#common/records/message.ts"
import { builtInToolName } from "#common/tool/agent-tools.ts"
import type { UiI18n } from "#renderer/kit/language/i18n.tsx"
import type { FileAccess } from "#renderer/timeline/part/props.ts"
import type { ToolStatus } from "#renderer/timeline/tool/call.ts"
import type { OpenStateProps } from "#renderer/timeline/tool/open.ts"

export interface ToolRendererProps extends FileAccess, OpenStateProps {
  tool: string
  status: ToolStatus
  input: JsonRecord
  metadata: JsonRecord
  output?: string | undefined
  attachments?: readonly FilePart[] | undefined
  sessionID: string
  /** Identifies the call. The values sort by the time of the call. */
  revision: string
  /** Identifies the card, and stays the same when it shows a later call for the same file. */
  cardKey?: string | undefined
  /** Earlier edits of the same file, which this card shows too. */
  earlierEdits?: readonly ToolPart[] | undefined
  hideDetails?: boolean | undefined
  deferContent?: boolean | undefined
  virtualizeDiff?: boolean | undefined
  onContentRendered?: (() => void) | undefined
}

interface ToolRegistration {
  name: string
  render: Component<ToolRendererProps>
  /** Says what a call does. Shown on the card of a failed call and in its permission request. */
  label?: (input: JsonRecord, language: UiI18n) => string | undefined
}

export interface ToolGroupProps extends Omit<OpenStateProps, "defaultOpen"> {
  parts: readonly ToolPart[]
  /** The answer isn't finished, so more calls may join the group. */
  busy?: boolean | undefined
  onSizeChange?: (() => void) | undefined
}

interface ToolGroupDefinition {
  name: string
  /** Consecutive calls with the same key form one group. Undefined for calls that don't belong in one. */
  key: (part: ToolPart) => string | undefined
  /** Receives the cards of the calls as children. */
  render: ParentComponent<ToolGroupProps>
}

const [tools, setTools] = createSignal<ReadonlyMap<string, ToolRegistration>>(new Map())
const [groups, setGroups] = createSignal<ReadonlyMap<string, ToolGroupDefinition>>(new Map())

export const ToolRendererRegistry = {
  register: (tool: ToolRegistration) => void setTools((known) => new Map(known).set(tool.name, tool)),
  find: (name: string) => tools().get(name) ?? tools().get(builtInToolName(name) ?? "")
}

export const registerToolGroup = (group: ToolGroupDefinition) =>
  void setGroups((known) => new Map(known).set(group.name, group))

/** The first registered group that accepts the call. */
export function toolGroup(part: ToolPart) {
  for (const definition of groups().values()) {
    const key = definition.key(part)
    if (key !== undefined) return { key, definition }
  }
  return undefined
}
