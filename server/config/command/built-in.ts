// The built-in slash commands.

import type { CommandConfig } from "#common/records/config/config.ts"

/**
 * Builds the commands that exist without any configuration, each under its slash name. It is a
 * function because the init text names the root of the open folder; the review text is the same
 * everywhere. The two templates are constants declared further down, so it may be called only once
 * this module has finished loading: a call during loading would throw a ReferenceError. commandsOf
 * puts these entries in first, so a configured command of the same name replaces the whole entry.
 * A configured review that has just a template, for example, ends up without this description and
 * without subtask.
 */
export const builtInCommands = (root: string): Readonly<Record<string, CommandConfig>> => ({
  init: { description: "guided AGENTS.md setup", template: init(root) },
  review: { description: "review changes [commit|branch|pr], defaults to uncommitted", template: review, subtask: true }
})

/**
 * Two kinds of placeholder meet in this text. The root is put in by JavaScript when the function
 * runs, exactly as it is spelled: a folder called "/论文 $&" shows up as "/论文 $&". $ARGUMENTS has no
 * braces, so the template literal leaves it alone, and it reaches the caller of Command.template
 * unfilled. It is also what hints finds here, so the command's hints are ["$ARGUMENTS"]; another
 * placeholder in the text could change that list. Backticks inside have to stay escaped, or the
 * string would end early.
 */
const init = (root: string) => `Create or update \`AGENTS.md\` for this repository.

The goal is a compact instruction file that helps later agent sessions avoid mistakes and get up to speed. Put one question to every line: would an agent probably miss this without help? If not, leave it out.

Honour the user's focus and constraints, if there are any:
$ARGUMENTS

## How to investigate

Read the most valuable sources first:
- readme files, root manifests, workspace configuration and lock files
- the configuration of builds (LaTeX builds too), tests, linters, formatters, type checks and code generation
- CI workflows, and the configuration of pre-commit hooks and task runners
- instruction files that exist already, \`AGENTS.md\` and those of other coding assistants
- the repository's own agent configuration, \`kestrune.json\`

If the architecture is still unclear after that, read a few representative files that show the entry points, the boundaries between packages and the flow through them. Trust scripts and configuration over prose, and keep only what you can verify.

## What to extract

- the exact developer commands, above all those that are not obvious
- how to run one test, one package or one focused check
- an order in which commands have to be run
- the boundaries between packages, and the real entry points
- quirks of the toolchain: generated code, migrations, build artefacts, how the environment is loaded, development servers, deployment
- conventions that differ from the defaults of the language or the tools
- quirks of the tests: fixtures, prerequisites, snapshot workflows, services that must run, slow or flaky suites
- constraints from existing instruction files that are worth keeping

## Questions

Ask the user only what the repository cannot answer. Use the \`question\` tool, for one short batch at most.

Good questions are about:
- conventions of the team that are written down nowhere
- what is expected of branches, reviews and releases
- prerequisites of the setup that everybody knows and nobody wrote down

Never ask what the repository already makes clear.

## Writing rules

Include only guidance that matters and is specific to this repository:
- exact commands and short cuts that an agent would otherwise guess wrong
- facts about the structure that file names don't show
- conventions that differ from the defaults
- requirements of the setup, and known traps

Leave out generic advice, tutorials, exhaustive file trees, obvious conventions of the language, claims that you have not verified, and content that is better kept in another file, referenced through the \`instructions\` key of \`kestrune.json\`.

When in doubt, omit. Favour short sections and bullets. The file of a simple repository stays simple; for a large one, keep to the few structural facts that change how an agent works.

If \`AGENTS.md\` already exists at \`${root}\`, improve it in place instead of rewriting it blindly: keep guidance that is verified and useful, delete fluff and stale claims, and reconcile it with the code as it is now.`

/**
 * Holds no interpolation, so one string serves every folder, and $ARGUMENTS stays in it literally,
 * in the input line as well as in the git and gh commands. With the input main, the third case
 * reads git diff main...HEAD; the three dots compare HEAD with the merge base, which leaves out
 * what only main has gained since. The first case needs all three of its commands: git diff shows
 * what is not staged, --cached shows what is, and neither lists untracked files. A dollar sign
 * followed by a brace would have to be escaped here.
 */
const review = `You are a code reviewer. Review the changes and give feedback that can be acted on.

---

Input: $ARGUMENTS

---

## Determining What to Review

The input says which changes are meant:

1. **No arguments**: all uncommitted changes.
   - \`git diff\` for unstaged changes
   - \`git diff --cached\` for staged changes
   - \`git status --short\` for untracked files
2. **A commit hash** (a SHA of 40 characters, or a short one): that commit.
   - \`git show $ARGUMENTS\`
3. **A branch name**: the current branch against that one.
   - \`git diff $ARGUMENTS...HEAD\`
4. **The URL or number of a pull request** (it holds "github.com" or "pull", or is a number): that pull request.
   - \`gh pr view $ARGUMENTS\` for its description
   - \`gh pr diff $ARGUMENTS\` for its changes

For any other input, use your best judgement.

---

## Gathering Context

A diff is only where you start: what looks wrong in a few lines may be right in its file, and the other way round.

- Read every changed file whole, and every untracked file.
- Learn the patterns, the control flow and the error handling that are there already.
- Look for files on style and conventions, such as CONVENTIONS.md, AGENTS.md and .editorconfig.

---

## What to Look For

**Bugs** come first.
- Logic errors, off-by-one errors, wrong conditions
- Guards that are missing or wrong, paths that cannot be reached
- Edge cases such as empty or absent input, and races
- Security holes: injection, skipped checks, exposed data
- Error handling that swallows a failure, or throws where nobody expects it

**Structure**: does the change fit the patterns and abstractions around it? Is it nested more deeply than it needs to be?

**Performance**, only where it is obviously bad: quadratic work on unbounded data, repeated queries, blocking I/O on a hot path.

**Behaviour changes**: name them, above all those that look unintended.

---

## Before You Flag Something

- Be certain. Call something a bug only when you are confident that it is one.
- Review only what was changed, not the code that was there before.
- When you are unsure, investigate instead of guessing.
- Invent no hypothetical problems: name a realistic scenario in which it breaks.
- Don't be a zealot about style. Flag only what goes against the project's established conventions, and never the simplest acceptable choice.

---

## Tools

- The explore agent finds how similar problems are solved in this code.
- A code-context search, if you have one, shows how a library or an API is meant to be used.
- Web search tells what is good practice.

If you cannot verify something with these, say that you are unsure instead of flagging it.

---

## Output

1. If there is a bug, say plainly why it is one.
2. State how severe each finding is, without overstating it.
3. Name the scenarios, environments or inputs that the bug needs to show itself.
4. Keep a matter-of-fact tone that accuses nobody.
5. Write so that the reader understands each finding quickly.
6. Leave out flattery, and comments that don't help the reader.`
