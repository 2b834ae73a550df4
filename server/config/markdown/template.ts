// Finds placeholders, file names and shell commands in the text of a command or a prompt.

import { splitMatches } from "#common/text/split-matches.ts"

/** Finds every "@" with the name of a file or an agent, which is the first group of the match. */
export const files = (template: string) => [...template.matchAll(/(?<![\w`])@(\.?[^\s`,.]*(?:\.[^\s`,.]+)*)/g)]

/**
 * Returns the possible readings of a name, longest first. Chinese has no space after a name, so it may end at any
 * punctuation mark, and where Latin letters end.
 */
export function readingsOf(name: string) {
  const ends = Array.from(name.matchAll(nameEnd), ({ index }) => index).filter((end) => end > 0)
  return [name, ...ends.toReversed().map((end) => name.slice(0, end))]
}

const nameEnd = /[，。；：！？、）》”]|(?<=(?:^|\.)[\w-]+)(?=\p{Script=Han})/gu

/** Splits at every "!" with a shell command in backticks. */
export const splitShell = (template: string) =>
  splitMatches(template, shellSpan).map(({ text, match }) => ({ text, command: match?.[1] }))

export const replaceShell = (template: string, replacement: (command: string) => string) =>
  template.replace(shellSpan, (_, command: string) => replacement(command))

const shellSpan = /!`([^`]+)`/g

/** Returns the placeholders for a command's arguments. */
export const hints = (template: string): readonly string[] => [
  ...[...new Set(template.match(/\$\d+/g))].toSorted(),
  ...(template.includes("$ARGUMENTS") ? ["$ARGUMENTS"] : [])
]
