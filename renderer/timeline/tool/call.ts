// Reads the members of tool calls. Models write the inputs, so any member may be missing or of another type.

import { type JsonRecord, recordOf, textOf } from "#common/json.ts"
import type { ToolPart, ToolState } from "#common/records/message.ts"

export type ToolStatus = ToolState["status"]

export const isPending = (status: ToolStatus | undefined) => status === "pending" || status === "running"

export const metadataOf = ({ state }: ToolPart) => recordOf(state.status === "pending" ? undefined : state.metadata)

/** Whether the model got only a note in place of the result, because all results of the step were too long for it. */
export const isTooLong = (metadata: JsonRecord) => typeof metadata["withheldTokens"] === "number"

export const inputPath = (input: JsonRecord) => textOf(input["filePath"]) || textOf(input["path"])

export const countOf = (value: unknown) => (typeof value === "number" ? value : 0)

export const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
