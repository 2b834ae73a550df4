// The shell tool's description for the model, which depends on the shell.

import { Shell } from "#server/project/shell/shell.ts"
import { Path } from "#server/runtime/global.ts"
import type { Limits } from "#server/tool/output-limits.ts"

export function renderDescription(name: string, os: string, limits: Limits, defaultTimeoutMs: number) {
  const shell = profile(name, os)
  return `Runs a command with ${shell.title} on ${os} and returns its output. Every call starts a new shell: directories, variables and functions of earlier calls are gone. The command gets no input, so call programs in a way that makes them ask nothing.

It runs in the project's directory. To run it elsewhere use the workdir parameter instead of changing the directory:
<good-example>workdir: "analysis", command: "pytest tests"</good-example>
<bad-example>command: "${shell.changeDirectory}"</bad-example>
Temporary files belong in ${Shell.posix(name) ? Path.tmp.replaceAll("\\", "/") : Path.tmp}.
${shell.notes}
Before a command creates files or folders, make sure with ${shell.exists} that the parent folder is there and is the right one. Put paths with spaces in double quotes: ${shell.quoting}.

- A command is stopped after ${defaultTimeoutMs} ms, unless the timeout parameter says otherwise (in milliseconds).
- Wait for a long calculation in the call itself, with a timeout that is surely long enough (36000000 are ten hours): the user can write to you meanwhile. Nothing tells you when a program in the background has ended, so never promise to report on one.
- Of an output with more than ${limits.maxLines} lines or ${limits.maxBytes} bytes you get the end. All of it is then in a file: read parts of it with Read or search it with Grep, and don't shorten outputs with ${shell.paging}.
- Compile LaTeX like this: "latexmk -pdf -interaction=batchmode -file-line-error paper.tex", with -xelatex in place of -pdf if the document loads ctex, xeCJK or fontspec, and with neither if the folder has a latexmkrc that sets the mode. Without latexmk, or where it asks for Perl, as with MiKTeX, run the engine itself (pdflatex or xelatex, with the same two options), then bibtex or biber, then the engine twice. If that fails, search paper.log with Grep for "^(!|l\\.\\d|.+:\\d+: )". Other modes print thousands of words about packages, and about citations that the next pass finds.
- Other tools do better what is done with files: Glob finds them (not ${shell.find}), Grep searches in them (not ${shell.search}), Read reads them (not ${shell.read}), and your tools for changing files change them (not ${shell.write}). Talk to the user in your answer, not with ${shell.print}.
- Commands that don't depend on each other are calls of their own, all in one message: "git status" and "git diff", for example. ${shell.chain} Don't separate commands with line breaks.

Commit, push or rewrite history with git only when the user asks for it. Look at "git status", "git diff" and "git log" first, and leave out files that hold secrets. Never skip hooks, force a push or change git's configuration unless the user says so. Create a pull request with gh:
${shell.pullRequest}`
}

/** The parts of the description that differ between shells. */
type ShellProfile = ReturnType<typeof posixShell>

function profile(name: string, os: string): ShellProfile {
  const isWindows = os === "win32"
  if (Shell.toKind(name) === "cmd") return cmd
  return Shell.ps(name) ? powershell(name === "pwsh", isWindows ? "\\" : "/") : posixShell(name, isWindows)
}

const posixShell = (name: string, isWindows: boolean) => ({
  title: isWindows ? `the ${name} of Git for Windows` : name,
  notes: `${isWindows ? gitBashNote : ""}
What shall go on after the call, such as a server, belongs in the background, with its output in a file: python app.py > app.log 2>&1 &
`,
  exists: "ls",
  quoting: `mkdir "my notes" (not mkdir my notes), python "my notes/plot.py" (not python my notes/plot.py)`,
  paging: "head or tail",
  find: "find or ls",
  search: "grep or rg",
  read: "cat, head or tail",
  write: "sed, awk, echo with a redirection or a heredoc",
  print: "echo or printf",
  chain: `Join commands that need each other with "&&", and with ";" when a failure of the first doesn't matter.`,
  changeDirectory: "cd analysis && pytest tests",
  pullRequest: `gh pr create --title "the title" --body "$(cat <<'EOF'
## Summary
<one to three points>
EOF
)"`
})

const gitBashNote = `
Write paths with slashes ("C:/papers" or "/c/papers"): a backslash escapes the next character. What shall be thrown away goes to /dev/null: "nul" would be a file that Windows can't delete. Programs of Windows take options like "/q" for paths; write "//q".
`

const cmd: ShellProfile = {
  title: "cmd.exe",
  notes: `
- Paths with spaces need double quotes; single quotes mean nothing.
- %VAR% is the value of a variable. A caret escapes a character.
- "if exist" tells whether something is there.
- Call batch files with "call" and their path (call .\\plot.bat), or what follows them does not run.
`,
  exists: `"if exist"`,
  quoting: `mkdir "my notes" (not mkdir my notes), call "my notes\\plot.bat" (not my notes\\plot.bat)`,
  paging: "more",
  find: "dir /s",
  search: "findstr",
  read: "type",
  write: "copy, or echo with a redirection",
  print: "echo",
  chain: `Join commands that need each other with "&&", and with "&" when a failure of the first doesn't matter.`,
  changeDirectory: "cd /d analysis && pytest tests",
  pullRequest: `(
echo ## Summary
echo ^<one to three points^>
) > pr-body.txt
gh pr create --title "the title" --body-file pr-body.txt`
}

const powershell = (isCurrent: boolean, separator: string): ShellProfile => ({
  title: isCurrent ? "PowerShell 7 or later" : "Windows PowerShell 5.1",
  notes: `
- ${isCurrent ? `"&&" and "||" join commands.` : `There is no "&&": write cmd1; if ($?) { cmd2 } for commands that need each other.`}
- Double quotes fill in variables, single quotes don't. A backtick escapes a character.
- $(...) is a subexpression, @(...) an array.${isCurrent ? "" : encodingNote}
- Use full names (Get-ChildItem, Set-Content, Remove-Item, New-Item), not their aliases.
- Call a program whose path has spaces with "&".
`,
  exists: "Test-Path -LiteralPath",
  quoting: `New-Item -ItemType Directory "my notes" (not New-Item -ItemType Directory my notes), & "my notes${separator}plot.ps1" (not my notes${separator}plot.ps1)`,
  paging: "Select-Object -First or -Last",
  find: "Get-ChildItem",
  search: "Select-String",
  read: "Get-Content",
  write: "Set-Content, Out-File or here-strings",
  print: "Write-Output or Write-Host",
  chain: `Join commands that need each other as said above, and with ";" when a failure of the first doesn't matter.`,
  changeDirectory: `Set-Location -LiteralPath analysis${isCurrent ? " && pytest tests" : "; if ($?) { pytest tests }"}`,
  pullRequest: `gh pr create --title "the title" --body @'
## Summary
<one to three points>
'@`
})

const encodingNote = `
- Give commands that read or write text files "-Encoding utf8": they would take them for text in the system's old encoding, and spoil Chinese.`
