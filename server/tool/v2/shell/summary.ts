interface ShellRun {
  /** Absent if the command was stopped. */
  readonly exit?: number
  /** Whether the time limit stopped the command. */
  readonly timeout: boolean
  readonly warnings?: readonly string[]
}

/** The summary for the model after the output of a command. */
export const modelOutput = ({ exit, timeout, warnings = [] }: ShellRun) =>
  [
    ...(warnings.length > 0 ? ["Warnings:", ...warnings.map((warning) => `- ${warning}`), ""] : []),
    timeout ? "Command timed out before completion." : `Command exited with code ${exit}.`
  ].join("\n")
