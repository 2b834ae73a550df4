// The text, files and agents of a prompt as the parts that a first-generation server takes.

import { guessMime } from "#common/media-type.ts"
import type { FileRequest, RequestPart } from "#common/message.ts"
import type { Given, PromptInput } from "#renderer/sync/server/api/api.ts"

type Attachment = NonNullable<PromptInput["files"]>[number]

/**
 * The text part is present even if there are no files or agents. An agent without a mention gets
 * no `source` key at all.
 */
export const promptParts = ({ text, files = [], agents = [] }: Given<PromptInput>): RequestPart[] => [
  { type: "text", text },
  ...files.map(mentionedFilePart),
  ...agents.map(({ name, mention }) => ({ type: "agent" as const, name, ...(mention && { source: span(mention) }) }))
]

export const filePart = ({ uri, name }: Attachment): FileRequest => ({
  type: "file",
  mime: guessMime(uri),
  url: uri,
  ...(name && { filename: name })
})

function mentionedFilePart(file: Attachment): FileRequest {
  if (!file.mention) return filePart(file)
  // The later keys win over those of `filePart`: a mentioned file is sent as plain text whatever
  // its address suggests, and `source` ties it to its place in the prompt.
  return { ...filePart(file), mime: "text/plain", source: { type: "file", text: span(file.mention), path: file.uri } }
}

const span = ({ text, start, end }: NonNullable<Attachment["mention"]>) => ({ value: text, start, end })
