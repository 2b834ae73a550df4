const texts = {
  "prompt.agent.build": "Work",
  "prompt.agent.plan": "Plan",
  "prompt.agent.build.note": "Does the work: researches, writes and edits files",
  "prompt.agent.plan.note": "Only reads and thinks, then says how to go about it",
  "prompt.agent.general": "General",
  "prompt.agent.explore": "Explore",
  "command.session.new": "New conversation",
  "directory.error.invalidUrl": "This address names no project folder.",
  "toast.file.loadFailed.title": "Couldn’t read the file",
  "toast.file.listFailed.title": "Couldn’t list the folder",
  "notification.session.responseReady.title": "The answer is ready",
  "notification.session.error.title": "The conversation ran into an error",
  "notification.session.error.fallbackDescription": "The assistant couldn’t finish its answer.",
  "notification.permission.title": "Permission needed",
  "notification.permission.description": "“{{sessionTitle}}” in {{projectName}} is waiting for your permission.",
  "notification.question.title": "The assistant has a question",
  "notification.question.description": "“{{sessionTitle}}” in {{projectName}} is waiting for your answer.",
  "notification.action.goToSession": "Go to conversation",
  "session.header.open.finder": "Finder",
  "session.header.open.fileExplorer": "File Explorer",
  "session.header.open.fileManager": "File manager",
  "session.header.reveal.finder": "Show in Finder",
  "session.header.reveal.fileExplorer": "Show in File Explorer",
  "session.header.reveal.containingFolder": "Open containing folder",
  "session.page.openFailed": "Couldn’t open the file or folder"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
