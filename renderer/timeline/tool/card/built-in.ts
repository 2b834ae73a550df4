import type { Component } from "solid-js"
import type { ToolRendererProps } from "../registry.ts"
import { EditCard, WriteCard } from "./edit/file.tsx"
import { PatchCard } from "./edit/patch.tsx"
import { InvalidTool } from "./invalid.tsx"
import { ReadCard, SearchCard, SkillCard } from "./lookup.tsx"
import { QuestionCard, TodoCard } from "./plan.tsx"
import { ScriptCard } from "./script.tsx"
import { ShellCard } from "./shell.tsx"
import { TaskCard } from "./task.tsx"
import { WebFetchCard, WebSearchCard } from "./web.tsx"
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
