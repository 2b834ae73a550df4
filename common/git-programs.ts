// Git settings that make git run a program. In a repository from somebody else, they could run anything.

interface ProgramSetting {
  /** Matches the name of the setting as git lists it. The middle part may contain any character except a line feed. */
  readonly name: RegExp
  /** Reading files or changes is enough to run the program. */
  readonly isForReading?: true
  /** A value with which git runs no other program. */
  readonly off?: string
}

export const programSettings: readonly ProgramSetting[] = [
  { name: /^filter\..*\.(clean|smudge|process)$/s, isForReading: true, off: "" },
  // Without a filter program, git would fail if the filter is required.
  { name: /^filter\..*\.required$/s, off: "false" },
  { name: /^core\.fsmonitor$/s, isForReading: true, off: "false" },
  { name: /^(core\.pager|pager\..*)$/s, isForReading: true },
  { name: /^diff\.(external|.*\.(command|textconv))$/s, isForReading: true },
  { name: /^(gpg\..*program|log\.showsignature)$/s, isForReading: true },
  { name: /^hook\..*\.event$/s, off: "" },
  { name: /^core\.sshcommand$/s, off: "ssh" },
  { name: /^core\.askpass$/s, off: "" },
  { name: /^core\.alternaterefscommand$/s, off: "true" },
  { name: /^credential\..*helper$/s, off: "" },
  { name: /^remote\..*\.uploadpack$/s, off: "git-upload-pack" },
  { name: /^submodule\..*\.update$/s, off: "checkout" }
]

/**
 * Matches the filter for large files as "git lfs install" writes it: the setting's name, a line feed, and the value.
 */
export const largeFileSetting =
  /^filter\.lfs\.(clean|smudge|process|required)\n(true|git-lfs (clean -- %f|smudge( --skip)? -- %f|filter-process( --skip)?))$/
