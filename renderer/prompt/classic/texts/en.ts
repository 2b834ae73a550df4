/**
 * Holds the English texts of the classic message box and adds their keys to the shared text types.
 * Keys for examples and badges are assembled from variables in the code, so a search for the full
 * key may not find where they are used.
 */
const texts = {
  "prompt.placeholder.normal": "Say what you want to do, such as “{{example}}”",
  "prompt.placeholder.simple": "Carry on",
  "prompt.placeholder.shell": "Enter a command, such as {{example}}",
  "prompt.placeholder.summarizeComment": "Add a word on your comment, or just send it",
  "prompt.placeholder.summarizeComments": "Add a word on your comments, or just send them",
  "prompt.example.polish": "polish the abstract",
  "prompt.example.outline": "outline the literature review",
  "prompt.example.check": "check the references in the introduction",
  "prompt.popover.emptyResults": "No matching files or assistants",
  "prompt.popover.emptyCommands": "No matching commands",
  "prompt.slash.badge.skill": "Skill",
  "prompt.slash.badge.mcp": "MCP",
  "prompt.slash.badge.custom": "Custom"
} as const
export default texts

/**
 * Declaration merging extends the shared `Texts` interface with these keys and their literal
 * strings. It exists only for the compiler.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
