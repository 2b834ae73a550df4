interface ShellRun {
  /** Absent when the command did not end by itself. */
  readonly exit?: number
  /** It was stopped by its time limit. */
  readonly timeout: boolean
  readonly warnings?: readonly string[]
}

/** What closes the output of a command. */
export const modelOutput = ({ exit, timeout, warnings = [] }: ShellRun) =>
  [
    ...(warnings.length > 0 ? ["Warnings:", ...warnings.map((warning) => `- ${warning}`), ""] : []),
    timeout ? "Command timed out before completion." : `Command exited with code ${exit}.`
  ].join("\n")
