import { Shell } from "#server/project/shell/shell.ts"

/** The languages of command lines. All that is neither PowerShell nor cmd.exe is read as bash. */
export type ShellGrammar = "bash" | "powershell" | "cmd"

export function grammarOf(shell: string): ShellGrammar {
  const kind = Shell.toKind(shell)
  return kind === "powershell" || kind === "cmd" ? kind : "bash"
}
