/*
 * Checks which shell commands get evidence from terminalEvidence and which are refused with
 * undefined. The folders and repositories are real ones, built by shell scripts: hostile, paper
 * and other are created when the module loads, and the rest inside a test. Stubs of the
 * environment decide which shell and which programs the code under test sees. Where a refusal
 * could also come from a script that does nothing, git is run directly afterwards to show that the
 * effect is real.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs"
import { delimiter, dirname, join } from "node:path"
import { rgPath } from "@vscode/ripgrep"
import { afterEach, expect, test, vi } from "vitest"
import { terminalEvidence } from "#desktop/approval/terminal/evidence.ts"
import { startsNoPrograms } from "#desktop/approval/terminal/git.ts"
import { newFolder, newRepository, sh } from "#test/repository.ts"
import { scratchFolder } from "#test/scratch.ts"

// withRipgrep puts a folder before the current PATH, so without this reset PATH would grow with
// each case, and a stubbed SHELL or platform would change the results of later tests.
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

/**
 * A folder with file names that a malicious sender could choose. No test runs a command in it, so all tests share it.
 */
const hostile = newFolder(`
    mkdir 章节 secrets other; echo 绿地 | tee 章节/引言.txt "a  b.txt" notes.txt 《绿地》（修订）.md 绿地——以北京为例.md > key.pem; echo k > secrets/.env
    ln -s /etc/passwd 5; ln -s /etc/passwd ./-n; ln -s /etc/passwd ./--files; ln -s /etc other/etc; echo > '*'; echo > '#notes'; echo > —绿地.md`)

// In "head -n 5 notes.txt" the 5 is dropped as a count, so the link named 5 is not treated as a
// path. "rg --files" prints only names, so key.pem in the same folder doesn't matter, although it
// does for "rg 绿地" below.
test.each([
  "pwd",
  "python3 -V",
  "ls -la 章节",
  'cat "章节/引言.txt" notes.txt',
  "cat 《绿地》（修订）.md 绿地——以北京为例.md",
  "head -n 5 notes.txt",
  "wc -l notes.txt",
  'find . -name "*.txt" -maxdepth 2',
  "rg -n 绿地 章节 notes.txt",
  "rg --files",
  "grep -F 绿地 notes.txt"
])("the model may decide about: %s", async (command) =>
  expect(await terminalEvidence(withRipgrep(hostile), command)).toMatchObject({ verified: true })
)

// The same word can be an option, a count or a path. For cat, "-n" takes no number, so "cat -n 5"
// reads the link 5. After "--", "-n" is a file and "--files" is rg's pattern. "head -n 5" has no
// path left once the count is dropped.
test.each([
  // Files outside the folder, whatever their names look like.
  "cat 5",
  "cat -n 5",
  "cat -- -n",
  "head -- -n 5",
  "rg -- --files 章节/../5",
  "cat other/etc/../passwd",
  "ls ..",
  // Commands that read more than they seem to.
  "rg 绿地",
  "rg -E 绿地 notes.txt",
  "rg -z 绿地 notes.txt",
  "grep -r 绿地 .",
  "cat *.txt",
  "cat '*'",
  "rg 绿地 #notes",
  "cat ~/notes.txt",
  "find . -delete",
  "find * -name x",
  "head -n 5",
  "cat —绿地.md",
  "tail -f notes.txt",
  "python3 -v",
  // Several commands in one line.
  "cat notes.txt; ls",
  "cat notes.txt\nls",
  "cat notes.txt > out",
  "cat $HOME",
  "cat notes.txt & ls",
  'cat "notes.txt"x',
  'cat "notes.txt',
  "X=1 cat notes.txt",
  // Protected files.
  "cat key.pem",
  "cat secrets/.env",
  ""
])("left to the user: %s", async (command) =>
  expect(await terminalEvidence(withRipgrep(hostile), command)).toBeUndefined()
)

// parseGrep sees one quoted pattern here, which doesn't begin with a dash, and would accept it.
// Only isSplitByPowerShell refuses it, because of the double quote or the space inside single
// quotes.
test.each([`rg 'a" --pre=./x "' notes.txt`, "rg 'a --pre=./x ' notes.txt"])(
  "left to the user in PowerShell, which would split the quoted words: %s",
  async (command) => {
    vi.stubEnv("SHELL", "pwsh")
    expect(await terminalEvidence(withRipgrep(hostile), command)).toBeUndefined()
  }
)

test("a program is not run if the shell would find it in the folder itself", async () => {
  const folder = newFolder("echo > notes.txt; cp $(which true) rg; cp rg cat")
  // The trailing delimiter adds an empty entry, which stands for the working folder. cat is found
  // earlier, in the absolute entry, and is accepted despite the copy in the folder. rg is found
  // only through the empty entry.
  vi.stubEnv("PATH", newFolder("ln -s $(which cat) cat") + delimiter)
  const isJudged = async (command: string) => Boolean(await terminalEvidence(folder, command))
  expect([await isJudged("cat notes.txt"), await isJudged("rg --files notes.txt")]).toEqual([true, false])
})

test("paths are resolved against the command's working folder, which must be inside the session's folder", async () => {
  const folder = newFolder("mkdir 章节; echo > 章节/引言.txt")
  const isJudged = async (...place: string[]) => Boolean(await terminalEvidence(folder, "cat 引言.txt", ...place))
  expect([await isJudged(), await isJudged("章节"), await isJudged("..")]).toEqual([false, true, false])
})

const paper = newRepository("echo a | tee 引言.txt > key.pem")
// Leaves three different states: the last commit changes only 引言.txt, the working tree changes it
// again, and the index holds the renaming of key.pem. Because gitListing asks for no renames, "git
// diff --cached" lists the old name too and is refused.
sh(paper, "echo b > 引言.txt; git commit -qam 二; echo c > 引言.txt; git mv key.pem 密钥.txt")

test.each<[string, string | undefined]>([
  ["git status --short", ""],
  ["git status -v", undefined],
  ["git diff", "引言.txt"],
  ["git diff --cached", undefined],
  ["git diff HEAD", undefined],
  ["git log --oneline -5", ""],
  ["git log -p", undefined],
  ["git log -U0", undefined],
  ["git log -p -1 -- 引言.txt", "引言.txt"],
  ["git log -p -- .", undefined],
  ["git show --stat HEAD", "引言.txt"],
  ["git show HEAD~1", undefined],
  ["git show HEAD:引言.txt", undefined],
  ["git branch", ""],
  ["git branch new", undefined],
  ["git -c core.pager=x status", undefined]
])("%s prints %j", async (command, files) => {
  // An empty string means accepted without printing file contents, and undefined means refused, so
  // the two must not be merged by a truthiness check.
  const configuration = files === undefined ? undefined : `no-external-git-drivers\n${files}`
  expect((await terminalEvidence(paper, command))?.configuration).toBe(configuration)
})

// The hook is noticed by its file and the submodule by its index entry with mode 160000. The other
// cases are refused for a local setting that HARMLESS_SETTING doesn't list.
test.each([
  ["a filter", "echo '* filter=x' > .gitattributes; git config filter.x.clean 'touch $RAN; cat'"],
  ["a monitor", "git config core.fsmonitor 'touch $RAN; false'"],
  ["a hook", "printf '#!/bin/sh\ntouch $RAN' > .git/hooks/post-index-change; chmod +x .git/hooks/*"],
  ["an included file", `echo '[core] fsmonitor = "touch $RAN; false"' > x; git config include.path ../x`],
  [
    "a submodule",
    "git init -q s; git -C s commit -q --allow-empty -m 1; git add s; git -C s config core.fsmonitor 'touch $RAN; false'"
  ],
  [
    "missing objects",
    `rm -f .git/objects/$(git rev-parse HEAD:a | sed 's/../&\\//'); git config core.repositoryformatversion 1
    git config extensions.partialClone o; git config remote.o.promisor true; git config remote.o.url .
    git config remote.o.uploadpack 'touch $RAN; false'`
  ]
])("git is not run in a repository that would start a program by %s", async (_, script) => {
  const parent = scratchFolder()
  const folder = join(parent, "P")
  const ran = join(parent, "ran")
  sh(parent, "git init -q P; cd P; echo 1 | tee a b; git add .; git commit -qm 1")
  sh(folder, script.replaceAll("$RAN", ran))
  // The set-up runs git itself and may already have created the marker.
  rmSync(ran, { force: true })
  writeFileSync(join(folder, "a"), "2")
  // gitListing runs git for its own checks, so the marker must still be absent after each refusal.
  for (const command of ["git status", "git diff", "git log --oneline"])
    expect([await terminalEvidence(folder, command), existsSync(ran)]).toEqual([undefined, false])
  // Without the refusal, git would have started the program. It writes the index if a file's date has changed.
  sh(folder, "touch -d 2001-01-01T00:00:00 b; git status || true; git diff || true")
  expect(existsSync(ran)).toBe(true)
})

// If the parent is /x, the first two lines of the answers are /x/P and /x/P/worktrees/w, which
// gitListing would take for the top folder and the git directory. The extra lines leave more than
// one entry in rest, and that alone causes the refusal.
test("a line feed in the name of a folder doesn't hide its hooks", async () => {
  const parent = scratchFolder()
  const ran = join(parent, "ran")
  // The names are chosen so that the second half of the folder's path would be taken for the place of the history.
  const folder = join(parent, "P\n", parent, "P/worktrees/w")
  mkdirSync(folder, { recursive: true })
  // With this gitdir file, isOwnHistory would accept the misread paths as a linked working tree.
  sh(parent, `mkdir -p P/worktrees/w; echo "$PWD/P/.git" > P/worktrees/w/gitdir`)
  sh(folder, "git init -q; echo 1 > a; git add a; git commit -qm 1")
  sh(folder, `printf '#!/bin/sh\ntouch ${ran}' > .git/hooks/post-index-change; chmod +x .git/hooks/*`)
  expect(await terminalEvidence(folder, "git status")).toBeUndefined()
  sh(folder, "touch -d 2001-01-01T00:00:00 a; git status")
  expect(existsSync(ran)).toBe(true)
})

const other = newRepository("echo 日记 > 日记.txt")
// The first two cases and the last fail because the real history lies elsewhere and has no
// worktrees entry for this folder. The others keep their own .git, but contain symbolic links or
// an alternates file.
test.each([
  ["the name of its folder", `echo "gitdir: ${other}/.git" > .git`],
  ["a link", `ln -s "${other}/.git" .git`],
  ["a link inside", `git init -q -b main; rm -r .git/objects .git/refs; ln -s "${other}"/.git/{objects,refs} .git`],
  ["borrowed objects", `git clone -qs "${other}" x; mv x/.git .`],
  ["a common folder", `git init -q -b main; rm -r .git/refs .git/objects; echo "${other}/.git" > .git/commondir`]
])("nothing is shown of another project's history that a folder points to by %s", async (_, script) => {
  const folder = newFolder(script)
  expect(await terminalEvidence(folder, "git log -p -1 -- .")).toBeUndefined()
  expect(sh(folder, "git log -p -1 -- .")).toContain("日记")
})

test("a linked working tree shows the history of its repository", async () => {
  const folder = newFolder(`rmdir "$PWD"; git -C "${other}" worktree add -q --detach "$PWD"`)
  expect(await terminalEvidence(folder, "git log -1 -p -- 日记.txt")).toMatchObject({ verified: true })
  sh(folder, "mkdir 章节")
  expect(await terminalEvidence(folder, "git status", "章节")).toMatchObject({ verified: true })
})

test.runIf(process.platform === "linux")("git is not run on a Mac that would only offer to install it", async () => {
  // Shows that the repository is otherwise accepted, so the later refusal comes from the platform
  // alone.
  expect(await terminalEvidence(other, "git status")).toMatchObject({ verified: true })
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin")
  expect(await terminalEvidence(other, "git status")).toBeUndefined()
})

test("the user's own settings may contain the filters of git-lfs, but no other program", () => {
  // Imitates git's output: the pair "local" and "core.bare\nfalse" becomes the scope, a NUL, the
  // name and value separated by a line feed, and another NUL.
  const settings = (...lines: [string, string][]) => lines.map((line) => `${line.join("\0")}\0`).join("")
  const lfs = settings(["global", "filter.lfs.clean\ngit-lfs clean -- %f"], ["local", "core.bare\nfalse"])
  expect([
    startsNoPrograms(lfs),
    startsNoPrograms(lfs + settings(["local", "lfs.extension.x.clean\nx"])),
    startsNoPrograms(settings(["global", "filter.lfs.clean\ngit-lfs clean -- %f; x"])),
    startsNoPrograms(settings(["local", "core.worktree\n/home"]))
  ]).toEqual([true, false, false, false])
})

test("Git for Windows may show changes, but not of documents that it would convert", async () => {
  const folder = newRepository("echo '*.docx diff=astextplain' > .gitattributes; echo 一 | tee 引言.txt 论文.docx")
  // Settings from this variable have the scope "command", which counts as the user's own. The same
  // converter in the repository's local settings would be refused.
  vi.stubEnv("GIT_CONFIG_PARAMETERS", "'diff.astextplain.textconv=astextplain'")
  sh(folder, "echo 二 > 引言.txt")
  expect(await terminalEvidence(folder, "git diff")).toMatchObject({ verified: true })
  sh(folder, "echo 二 > 论文.docx")
  expect(await terminalEvidence(folder, "git diff")).toBeUndefined()
  expect(await terminalEvidence(folder, "git status")).toMatchObject({ verified: true })
})

/**
 * Without rg in PATH, findsNothingProtected returns false, and searches would be refused whatever
 * they read. Returning the folder lets the call stand as an argument, so PATH is set before
 * terminalEvidence runs.
 */
function withRipgrep(folder: string) {
  vi.stubEnv("PATH", dirname(rgPath) + delimiter + process.env["PATH"])
  return folder
}
