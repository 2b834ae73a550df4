// A prompt as clients send it, in the words of the runtime.

import { guessMime } from "#common/media-type.ts"
import type { SessionModel } from "#common/session.ts"
import type { Prompt } from "#common/v2/prompt.ts"
import type { PromptPayload, SessionAdmission } from "#common/v2/sending.ts"
import type { SessionInput } from "#server/history/v2/input.ts"

export const promptOf = ({ text, files, agents }: Pick<PromptPayload, "text" | "files" | "agents">): Prompt => ({
  text,
  ...(files?.length && {
    files: files.map(({ mention, mime, ...file }) => ({
      ...file,
      mime: mime ?? guessMime(file.uri),
      ...(mention && { source: mention })
    }))
  }),
  ...(agents?.length && { agents: agents.map(({ name, mention }) => ({ name, ...(mention && { source: mention }) })) })
})

/** The choices that the session makes its own. */
export function choicesOf({ agent, model, variant }: Omit<PromptPayload, "text">) {
  const { providerID, id = model?.modelID } = model ?? {}
  const chosen = model?.variant ?? variant
  const named: SessionModel | undefined =
    providerID === undefined || id === undefined
      ? undefined
      : { id, providerID, ...(chosen !== undefined && { variant: chosen }) }
  return { ...(agent !== undefined && { agent }), ...(named && { model: named }) }
}

export const admission = ({ prompt, delivery, ...input }: SessionInput): SessionAdmission =>
  delivery === "compact"
    ? { ...input, type: "compaction" }
    : { ...input, type: "user", data: { text: prompt.text }, delivery }
