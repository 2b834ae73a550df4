import type { Accessor } from "solid-js"
import type { AgentInfo } from "#common/records/agent.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { createModelSelection } from "#renderer/state/model/selection.ts"

type Agent = Accessor<Pick<AgentInfo, "model" | "variant"> | undefined>

/** The model for a draft's first prompt. The choice is stored with the prompt, because there is no session yet. */
export function createPromptModelSelection({
  agent,
  selectedAgent
}: {
  agent: Agent
  selectedAgent: Accessor<unknown>
}) {
  const prompt = usePrompt()
  return createModelSelection({
    agent,
    choice: () => ({ model: prompt.model.current(), variant: prompt.model.current()?.variant }),
    write: ({ model, variant }) => prompt.model.set(model && { ...model, variant }),
    preferred: (lastSent) => [selectedAgent() ? agent()?.model : undefined, lastSent, agent()?.model]
  })
}
