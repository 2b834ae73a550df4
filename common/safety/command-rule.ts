// The rules that the answer "always" stores for commands. In the open folder, a rule is the command itself: "make". Elsewhere
// it begins with the folders in which the command may run: 'in ["正文","图"]: make'.

/** The same command in another folder does something else. Returns undefined if no rule can name this command. */
export function ruleInFolders(command: string, folders: readonly string[]) {
  if (folders.some((folder) => folder !== ".")) return `in ${JSON.stringify(folders)}: ${command}`
  return inFolders.test(command) ? undefined : command
}

const inFolders = /^in (\[(?:"(?:[^"\\]|\\.)*",?)*\]): /

export const commandOfRule = (rule: string) => rule.replace(inFolders, "")

/** Relative to the open folder, or absolute. */
export const foldersOfRule = (rule: string): readonly string[] => JSON.parse(inFolders.exec(rule)?.[1] ?? '["."]')
