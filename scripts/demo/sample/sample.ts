// The content of the demo: a small project, and the answers of the scripted model.

import type { ReplyItem } from "#test/stand-in/model.ts"

export interface Sample {
  /** The name of the project's folder. */
  folder: string
  files: Record<string, string>
  modelName: string
  /** The prompts of the conversation that is open when the window appears. The terminal shows only the first turn. */
  opening: [string, ...string[]]
  turns: Turn[]
  /** The answer to any other question. */
  otherwise: string
}

export interface Turn {
  /** Matches the question. */
  questionPattern: RegExp
  title: string
  /** The replies, one for each request to the model. Each gets the tool results since the question. */
  replies: ((results: string[]) => ReplyItem[])[]
}

export const readCalls = (...paths: string[]) => paths.map((filePath) => ({ call: "read", with: { filePath } }))
export const writeCall = (filePath: string, content: string) => ({ call: "write", with: { filePath, content } })
export const editCall = (filePath: string, oldString: string, newString: string) => ({
  call: "edit",
  with: { filePath, oldString, newString }
})
export const bashCall = (command: string, description: string) => ({ call: "bash", with: { command, description } })
