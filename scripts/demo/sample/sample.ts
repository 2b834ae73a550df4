// What the demo shows: a small project, and what the scripted model says about it.

import type { Said } from "#test/stand-in/model.ts"

export interface Sample {
  /** The project's folder. */
  folder: string
  files: Record<string, string>
  modelName: string
  /** What is asked in the conversation that is there when the window opens. The terminal shows the first turn. */
  opening: [string, ...string[]]
  turns: Turn[]
  /** The answer to everything else. */
  otherwise: string
}

export interface Turn {
  /** What the question must contain. */
  asked: RegExp
  title: string
  /** One for each request, which gets what the tools have answered since the question. */
  replies: ((results: string[]) => Said[])[]
}

export const reads = (...paths: string[]) => paths.map((filePath) => ({ call: "read", with: { filePath } }))
export const writes = (filePath: string, content: string) => ({ call: "write", with: { filePath, content } })
export const edits = (filePath: string, oldString: string, newString: string) => ({
  call: "edit",
  with: { filePath, oldString, newString }
})
export const runs = (command: string, description: string) => ({ call: "bash", with: { command, description } })
