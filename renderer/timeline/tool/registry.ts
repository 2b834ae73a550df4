// Which view draws the calls of a tool. Cards on the page follow a later registration, which replaces an earlier one.

import { type Component, createSignal, type ParentComponent } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import type { FilePart, ToolPart } from "#common/message.ts"
import type { UiI18n } from "#renderer/kit/language/i18n.tsx"
import type { FileAccess } from "#renderer/timeline/part/props.ts"
import { canonicalTool, type ToolStatus } from "#renderer/timeline/tool/call.ts"
import type { OpenStateProps } from "#renderer/timeline/tool/open.ts"

export interface ToolRendererProps extends FileAccess, OpenStateProps {
  tool: string
  status: ToolStatus
  input: JsonRecord
  metadata: JsonRecord
  output?: string | undefined
  attachments?: readonly FilePart[] | undefined
  sessionID: string
  /** The same for all updates of one call; that of a later call sorts after it. */
  revision: string
  /** Stays when a later call takes the place of this one. */
  cardKey?: string | undefined
  /** Of the same file, which have no card of their own. */
  earlierEdits?: readonly ToolPart[] | undefined
  hideDetails?: boolean | undefined
  deferContent?: boolean | undefined
  virtualizeDiff?: boolean | undefined
  onContentRendered?: (() => void) | undefined
}

interface ToolRegistration {
  name: string
  render: Component<ToolRendererProps>
  /** What a call does, for the card of a failed one and the question for permission. */
  label?: (input: JsonRecord, i18n: UiI18n) => string | undefined
}

export interface ToolGroupProps extends Omit<OpenStateProps, "defaultOpen"> {
  parts: readonly ToolPart[]
  /** More calls may join. */
  busy?: boolean | undefined
  onSizeChange?: (() => void) | undefined
}

interface ToolGroupDefinition {
  name: string
  /** Calls in a row that get the same key form one group. */
  key: (part: ToolPart) => string | undefined
  /** Its children are the cards of the calls. */
  render: ParentComponent<ToolGroupProps>
}

const [tools, setTools] = createSignal<ReadonlyMap<string, ToolRegistration>>(new Map())
const [groups, setGroups] = createSignal<ReadonlyMap<string, ToolGroupDefinition>>(new Map())

export const ToolRendererRegistry = {
  register: (tool: ToolRegistration) => void setTools((known) => new Map(known).set(tool.name, tool)),
  find: (name: string) => tools().get(name) ?? tools().get(canonicalTool(name))
}

export const registerToolGroup = (group: ToolGroupDefinition) =>
  void setGroups((known) => new Map(known).set(group.name, group))

/** The first registered group that takes the call. */
export function toolGroup(part: ToolPart) {
  for (const definition of groups().values()) {
    const key = definition.key(part)
    if (key !== undefined) return { key, definition }
  }
  return undefined
}
