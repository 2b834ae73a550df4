// What has a meaning inside the text of a command or a prompt.

/** Every "@" with the name of a file or an agent, which is the match's first group. */
export const files = (template: string) => [...template.matchAll(/(?<![\w`])@(\.?[^\s`,.]*(?:\.[^\s`,.]+)*)/g)]

/** Every "!" before a shell command in backticks, which is the match's first group. */
export const shell = (template: string) => [...template.matchAll(shellSpan)]

export const replaceShell = (template: string, replacement: (command: string) => string) =>
  template.replace(shellSpan, (_, command: string) => replacement(command))

const shellSpan = /!`([^`]+)`/g

/** The placeholders for a command's arguments. */
export const hints = (template: string): readonly string[] => [
  ...[...new Set(template.match(/\$\d+/g))].toSorted(),
  ...(template.includes("$ARGUMENTS") ? ["$ARGUMENTS"] : [])
]
