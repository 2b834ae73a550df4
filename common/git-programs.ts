// Settings of a git repository under which git starts a program. A repository can come from a stranger.

interface ProgramSetting {
  /** Its name, as git lists it. The middle may hold any character but a line end. */
  readonly name: RegExp
  /** Looking at files and changes is enough to start it. */
  readonly isForReading?: true
  /** The value under which git starts nothing but itself. */
  readonly off?: string
}

export const programSettings: readonly ProgramSetting[] = [
  { name: /^filter\..*\.(clean|smudge|process)$/s, isForReading: true, off: "" },
  // Else git fails for want of the filter.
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

/** The filter for large files, as "git lfs install" writes it: a setting's name, a line end, and its value. */
export const largeFileSetting =
  /^filter\.lfs\.(clean|smudge|process|required)\n(true|git-lfs (clean -- %f|smudge( --skip)? -- %f|filter-process( --skip)?))$/
