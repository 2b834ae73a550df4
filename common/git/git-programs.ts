// Git settings that make git run a program. In a repository from somebody else, they could run anything.

interface ProgramSetting {
  /** Matches the name of the setting as git lists it. The middle part may contain any character except a line feed. */
  readonly name: RegExp
  /** Reading files or changes is enough to run the program. */
  readonly isForReading?: true
  /** A value with which git runs no other program. Without one, the setting can't be switched off. */
  readonly off?: string
  /** Another setting ("name=value") that disables the program, because git ignores a second value of this one. */
  readonly offBy?: string
  /** The git commands whose result depends on the program. */
  readonly neededBy?: RegExp
}

const readOnlyCommands =
  `annotate blame branch cat-file check-attr check-ignore count-objects describe diff diff-files diff-index
  diff-tree for-each-ref grep help log ls-files ls-tree merge-base name-rev range-diff reflog rev-list rev-parse shortlog
  show show-branch show-ref status var version whatchanged`.replaceAll(/\s+/g, "|")

/**
 * The path of a folder for hooks that can't exist. On Windows, anybody could create the folder "/dev/null" on the drive
 * that git works on, but no name has a question mark.
 */
export const missingHooksFolder = process.platform === "win32" ? "?" : "/dev/null"

/** Whether a git command changes neither files nor the history. */
export const isReadOnlyGitCommand = (command: string) => new RegExp(`^(${readOnlyCommands})$`).test(command)

// A name that isn't git's own may stand for any command, so the next three tell what is not meant.
const allExcept = (...others: readonly string[]) => new RegExp(`^(?!(${[readOnlyCommands, ...others].join("|")})$)`)
const changingCommands = allExcept()
/** Commands that store or restore the content of files. */
const filterCommands = allExcept("clean", "config", "fetch", "init", "ls-remote", "mv", "push", "remote", "rm", "tag")
/** Leaves out the commands that start at most hooks which only observe. */
const hookCommands = allExcept(
  ..."add apply archive clean clone config fetch init ls-remote mv remote reset restore rm stash tag".split(" ")
)
const diffCommands =
  /^(annotate|blame|cat-file|diff|diff-.*|difftool|format-patch|grep|log|range-diff|show|stash|whatchanged)$/
const signingCommands = /^(am|cherry-pick|commit|merge|pull|push|rebase|revert|tag)$/
const mergeCommands = /^(am|apply|checkout|cherry-pick|merge|merge-.*|pull|rebase|restore|revert|stash|switch)$/
const remoteCommands = /^(annex|clone|fetch|lfs|ls-remote|pull|push|remote|request-pull|send-pack|submodule|subtree)$/

/** These settings make git-lfs start further programs. */
export const lfsProgramSetting =
  /^lfs\.(extension\..*\.(clean|smudge)|customtransfer\..*\.path|standalonetransferagent|.*\.standalonetransferagent)$/s

/**
 * Keeps git from taking a folder of plain files for a repository: whoever writes them could name programs in its settings.
 * Git before 2.38 ignores this.
 */
export const onlyNamedRepositories = "safe.bareRepository=explicit"

/** Keeps git from remotes that are folders of this computer. */
export const noLocalRemotes = "protocol.file.allow=never"

export const programSettings: readonly ProgramSetting[] = [
  { name: /^filter\..*\.(clean|smudge|process)$/s, isForReading: true, off: "", neededBy: filterCommands },
  // Without a filter program, git would fail if the filter is required.
  { name: /^filter\..*\.required$/s, off: "false", neededBy: filterCommands },
  { name: /^core\.fsmonitor$/s, isForReading: true, off: "false" },
  { name: /^core\.pager$/s, isForReading: true, off: "cat" },
  { name: /^pager\..*$/s, isForReading: true, off: "false" },
  // With the right options, almost any command shows changes. It then prints git's own diff.
  {
    name: /^diff\.(external|.*\.command)$/s,
    isForReading: true,
    off: 'git diff --no-index --no-ext-diff "$2" "$5"; :',
    neededBy: diffCommands
  },
  { name: /^diff\..*\.textconv$/s, isForReading: true, off: "cat", neededBy: diffCommands },
  { name: /^log\.showsignature$/s, isForReading: true, off: "false" },
  { name: /^gpg\.(openpgp\.)?program$/s, isForReading: true, off: "gpg", neededBy: signingCommands },
  { name: /^gpg\.x509\.program$/s, isForReading: true, off: "gpgsm", neededBy: signingCommands },
  { name: /^gpg\.ssh\.program$/s, isForReading: true, off: "ssh-keygen", neededBy: signingCommands },
  { name: /^gpg\.ssh\.defaultkeycommand$/s, neededBy: signingCommands },
  { name: /^core\.hookspath$/s, off: missingHooksFolder, neededBy: hookCommands },
  { name: /^hook\..*\.event$/s, off: "", neededBy: hookCommands },
  { name: /^hook\..*\.command$/s, neededBy: hookCommands },
  { name: /^(core|sequence)\.editor$/s, off: ":" },
  { name: /^interactive\.difffilter$/s, off: "cat" },
  { name: /^merge\..*\.driver$/s, off: "git merge-file --marker-size=%L %A %O %B", neededBy: mergeCommands },
  { name: /^trailer\..*\.(command|cmd)$/s, neededBy: /^(commit|interpret-trailers)$/ },
  { name: /^tar\..*\.command$/s, neededBy: /^archive$/ },
  { name: /^gc\.recentobjectshook$/s, neededBy: changingCommands },
  { name: lfsProgramSetting, neededBy: changingCommands },
  { name: /^core\.sshcommand$/s, off: "ssh", neededBy: remoteCommands },
  { name: /^core\.askpass$/s, off: "", neededBy: remoteCommands },
  { name: /^core\.gitproxy$/s, offBy: "protocol.git.allow=never", neededBy: remoteCommands },
  { name: /^core\.alternaterefscommand$/s, off: "true" },
  { name: /^credential\..*helper$/s, off: "", neededBy: remoteCommands },
  { name: /^protocol\.ext\.allow$/s, off: "never" },
  { name: /^protocol\.allow$/s, offBy: "protocol.ext.allow=never", neededBy: remoteCommands },
  // Only a remote in a folder of this computer runs it here.
  { name: /^remote\..*\.(uploadpack|receivepack)$/s, offBy: noLocalRemotes, neededBy: remoteCommands },
  { name: /^submodule\..*\.update$/s, off: "checkout", neededBy: changingCommands },
  {
    name: /^((difftool|mergetool|guitool|browser|man)\..*\.(cmd|path)|instaweb\..*|imap\.tunnel|sendemail\..*(cmd|server))$/s,
    neededBy: /^(citool|difftool|gui|help|imap-send|instaweb|mergetool|send-email|web--browse)$/
  },
  // Needed by the command of its own name. Even without "!", it may pass a program as an option.
  { name: /^alias\..*$/s },
  // This may add any of the others, depending on the branch.
  { name: /^includeif\..*\.path$/s, neededBy: /^/ }
]

/**
 * Matches the filter for large files as "git lfs install" writes it: the setting's name, a line feed, and the value.
 */
export const lfsFilterSetting =
  /^filter\.lfs\.(clean|smudge|process|required)\n(true|git-lfs (clean -- %f|smudge( --skip)? -- %f|filter-process( --skip)?))$/
