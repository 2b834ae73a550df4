const texts = {
  "ui.promptInput.label": "Message",
  "ui.promptInput.placeholder.normal": "Say what you want to write. {{at}} mentions a file, {{slash}} picks a command",
  "ui.promptInput.placeholder.reply": "Carry on. {{at}} for a file, {{slash}} for a command",
  "ui.promptInput.placeholder.shell": "Enter a command to run in the project folder",
  "ui.promptInput.suggestions": "Suggestions",
  "ui.promptInput.noMatchingItems": "No matches",
  "ui.promptInput.searching": "Searching…",
  "ui.promptInput.searchFiles": "Type a name to search the project’s files",
  "ui.promptInput.add": "Add files and more",
  "ui.promptInput.commands": "Commands",
  "ui.promptInput.context": "Mention a file",
  "ui.promptInput.shell": "Shell command",
  "ui.promptInput.chooseAgent": "Choose assistant",
  "ui.promptInput.chooseVariant": "Thinking effort",
  "prompt.action.attachFile": "Attach files",
  "prompt.action.send": "Send",
  "prompt.action.stop": "Stop",
  "prompt.dropzone.label": "Drop to attach images, PDFs or text files",
  "prompt.dropzone.file.label": "Drop a project file to mention it",
  "prompt.suggestion.general": "Takes on a task of several steps and reports back",
  "prompt.suggestion.explore": "Finds files and passages, and edits nothing",
  "prompt.suggestion.init": "Write the project’s instructions for the assistant (AGENTS.md)",
  "prompt.suggestion.review": "Review the changes that are not committed yet",
  "prompt.suggestion.literature": "Find, check and download scholarly sources",
  "prompt.variant.default": "Default",
  "prompt.variant.none": "Off",
  "prompt.variant.minimal": "Minimal",
  "prompt.variant.low": "Low",
  "prompt.variant.medium": "Medium",
  "prompt.variant.high": "High",
  "prompt.variant.xhigh": "Very high",
  "prompt.variant.max": "Maximum",
  "command.category.prompt": "Message",
  "quorvel.immersive.enter": "Immersive editing"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
