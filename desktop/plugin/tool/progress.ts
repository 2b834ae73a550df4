import type { ToolScope } from "#desktop/plugin/tool/tool.ts"

const SHOWN_STEPS = 20

/** Shows the newest steps of a long call while it runs. */
export function stepsOf({ context }: ToolScope) {
  const steps: string[] = []
  return (step: string) => {
    steps.push(step)
    void context.metadata({ metadata: { quorvel_progress: { steps: steps.slice(-SHOWN_STEPS) } } })
  }
}
