/*
 * Checks how typed arguments are split, then runs the finished lines in real shells with their
 * variables in the environment. Comparing the output, not the line, shows what the shell itself
 * makes of each value.
 */
import { execFileSync, spawnSync } from "node:child_process"
import { assert, describe, it } from "@effect/vitest"
import { splitArguments, valuesFor } from "#server/session/command/arguments.ts"
import { shellLine } from "#server/session/command/shell-line.ts"
import { skipWithout } from "#test/skip.ts"

// An empty pair of quotes still counts as an argument, and an unclosed quotation mark stays part
// of its word.
it.each([
  [`"x y"  z\n论文`, ["x y", "z", "论文"]],
  [`“第一 章” 'a "b"' ""`, ["第一 章", 'a "b"', ""]],
  [`don't touch Li's 5" "open`, ["don't", "touch", "Li's", '5"', '"open']]
])("splits %j into arguments", (typed, expected) => assert.deepStrictEqual(splitArguments(typed), expected))

// Bash evaluates operands of -gt and -lt as arithmetic, where an array index can run a command.
// Text that is no number must therefore be left out.
it.each(["[[ $1 -gt 3 ]]", '[[ 3 -lt "$1" ]]'])("compares only a number in %s", (comparison) => {
  skipWithout("a Unix shell")
  const run = (typed: string) => {
    const { line, environment } = shellLine(`${comparison} && echo more`, valuesFor(comparison, typed))
    const { stdout, stderr } = spawnSync("bash", ["-c", line], { env: { ...process.env, ...environment } })
    return `${stdout}${stderr}`
  }
  assert.strictEqual(run("4"), "more\n")
  // The word is put together from "r" and "an", so an error message that merely quotes the
  // argument doesn't contain it.
  assert.notInclude(run(`'a[$(printf "%s%s" r an >&2)]'`), "ran")
})

describe.each(["bash", "sh"])("a template's command in %s", (shell) => {
  const run = (written: string, typed: string) => {
    skipWithout("a Unix shell")
    const { line, environment } = shellLine(written, valuesFor(written, typed))
    return execFileSync(shell, ["-c", line], { env: { ...process.env, ...environment }, encoding: "utf8" })
  }
  // Has no spaces, so "$1" and "$ARGUMENTS" both stand for this one word.
  const hostile = String.raw`a'"$(id)${"`id`"};*\$1|论文`

  // In the last row, the backslash keeps "$1" from being a placeholder, so it is printed as
  // written.
  it.each([
    ["printf '[%s]' $1", `[${hostile}]`],
    [`printf '[%s]' "<$1x>"`, `[<${hostile}x>]`],
    ["printf '[%s]' '<$1x>'", `[<${hostile}x>]`],
    [`printf '[%s]' "it's $1" 'a " $1'`, `[it's ${hostile}][a " ${hostile}]`],
    [`printf '[%s]' "$(printf '%s' '$1') ($1)"`, `[${hostile} (${hostile})]`],
    [String.raw`printf '[%s]' \' $1 '\' $1 "\"$1"`, String.raw`['][${hostile}][\][${hostile}]["${hostile}]`],
    [String.raw`printf '[%s]' "\$1" $ARGUMENTS`, `[$1][${hostile}]`]
  ])("takes an argument as text: %s", (written, expected) => assert.strictEqual(run(written, hostile), expected))

  // "$2" is the highest placeholder in the first row and gives two separate words. In the last
  // row, the text is no number, so the sum becomes "+ 1".
  it.each([
    ["printf '[%s]' $1 $2", `"x y" z 论文`, "[x y][z][论文]"],
    [`printf '[%s]' $ARGUMENTS "$ARGUMENTS"`, `"x y"  z`, `[x y][z]["x y"  z]`],
    ["printf '[%s]' a $1", "", "[a]"],
    ["echo $(($1 + 1)) $1", "41", "42 41\n"],
    ["echo $(($1 + 1))", "a[$(echo+7)]", "1\n"]
  ])("fills %s with %j", (written, typed, expected) => assert.strictEqual(run(written, typed), expected))
})
