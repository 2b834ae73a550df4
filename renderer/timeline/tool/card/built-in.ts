import type { Component } from "solid-js"
import type { AgentToolName } from "#common/tool/agent-tools.ts"
import { GenericTool, InvalidTool } from "#renderer/timeline/tool/basic.tsx"
import { EditCard, WriteCard } from "#renderer/timeline/tool/card/edit/file.tsx"
import { PatchCard } from "#renderer/timeline/tool/card/edit/patch.tsx"
import { ReadCard, SearchCard, SkillCard } from "#renderer/timeline/tool/card/lookup.tsx"
import { QuestionCard, TodoCard } from "#renderer/timeline/tool/card/plan.tsx"
import { ScriptCard, ShellCard } from "#renderer/timeline/tool/card/shell.tsx"
import { TaskCard } from "#renderer/timeline/tool/card/task.tsx"
import { WebFetchCard, WebSearchCard } from "#renderer/timeline/tool/card/web.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import "./card.css"

/** The cards of the agent's built-in tools. */
export const builtInCards: Record<AgentToolName, Component<ToolRendererProps>> = {
  read: ReadCard,
  list: SearchCard,
  glob: SearchCard,
  grep: SearchCard,
  webfetch: WebFetchCard,
  websearch: WebSearchCard,
  task: TaskCard,
  bash: ShellCard,
  execute: ScriptCard,
  edit: EditCard,
  write: WriteCard,
  apply_patch: PatchCard,
  todowrite: TodoCard,
  question: QuestionCard,
  skill: SkillCard,
  invalid: InvalidTool,
  list_mcp_resource_templates: GenericTool,
  list_mcp_resources: GenericTool,
  lsp: GenericTool,
  plan_exit: GenericTool,
  read_mcp_resource: GenericTool,
  StructuredOutput: GenericTool
}
