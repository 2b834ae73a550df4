import type { Component } from "solid-js"
import { EditCard, WriteCard } from "#renderer/timeline/tool/card/edit/file.tsx"
import { PatchCard } from "#renderer/timeline/tool/card/edit/patch.tsx"
import { InvalidTool } from "#renderer/timeline/tool/card/invalid.tsx"
import { ReadCard, SearchCard, SkillCard } from "#renderer/timeline/tool/card/lookup.tsx"
import { QuestionCard, TodoCard } from "#renderer/timeline/tool/card/plan.tsx"
import { ScriptCard } from "#renderer/timeline/tool/card/script.tsx"
import { ShellCard } from "#renderer/timeline/tool/card/shell.tsx"
import { TaskCard } from "#renderer/timeline/tool/card/task.tsx"
import { WebFetchCard, WebSearchCard } from "#renderer/timeline/tool/card/web.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"
import "./card.css"

/** The cards of the agent server's own tools. */
export const builtInCards: Record<string, Component<ToolRendererProps>> = {
  read: ReadCard,
  list: SearchCard,
  glob: SearchCard,
  grep: SearchCard,
  webfetch: WebFetchCard,
  websearch: WebSearchCard,
  task: TaskCard,
  shell: ShellCard,
  execute: ScriptCard,
  edit: EditCard,
  write: WriteCard,
  patch: PatchCard,
  todowrite: TodoCard,
  question: QuestionCard,
  skill: SkillCard,
  invalid: InvalidTool
}
