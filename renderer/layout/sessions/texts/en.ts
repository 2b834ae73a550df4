const texts = {
  "command.project.open": "Open project",
  "quorvel.sessions.list": "Conversations",
  "quorvel.sessions.start": "New conversation",
  "quorvel.sessions.documents": "My documents",
  "quorvel.sessions.projects": "Projects",
  "quorvel.sessions.noProject": "Without a project",
  "quorvel.sessions.noProjectNew": "New conversation without a project",
  "quorvel.sessions.new": "New conversation",
  "quorvel.sessions.draft": "New conversation",
  "quorvel.sessions.unread": "Unread",
  "quorvel.sessions.generating": "The assistant is working",
  "quorvel.sessions.loading": "Loading conversations…",
  "quorvel.sessions.error": "Could not load the conversations.",
  "quorvel.sessions.projectNew": "New conversation in {{name}}",
  "quorvel.sessions.projectEmpty": "No conversations",
  "quorvel.sessions.projectMore": "Show more",
  "quorvel.projectMenu.actions": "Project actions",
  "quorvel.sessionMenu.actions": "Conversation actions",
  "quorvel.sessionMenu.openIn": "Open in",
  "quorvel.sessionMenu.currentWindow": "This window",
  "quorvel.sessionMenu.newWindow": "New window",
  "quorvel.sessionMenu.pin": "Pin",
  "quorvel.sessionMenu.unpin": "Unpin",
  "quorvel.sessionMenu.read": "Mark as read",
  "quorvel.sessionMenu.unread": "Mark as unread",
  "quorvel.sessionMenu.fork": "Continue in a new conversation",
  "quorvel.sessionMenu.move": "Move to section",
  "quorvel.sessionMenu.defaultSection": "No section",
  "quorvel.sessionMenu.newSection": "New section",
  "quorvel.sessionMenu.restore": "Unarchive",
  "quorvel.sessionMenu.create": "Create",
  "quorvel.sessionMenu.renameTitle": "Rename conversation",
  "quorvel.sessionMenu.title": "Conversation title",
  "quorvel.sessionMenu.sectionName": "Section name",
  "quorvel.sessionMenu.pinned": "Pinned",
  "quorvel.sessionMenu.archived": "Archived",
  "quorvel.sessionMenu.failed": "That did not work",
  "quorvel.sessionMenu.timeout":
    "The server has not answered. It may still carry this out, so check before you try again.",
  "quorvel.sessionMenu.gone": "This conversation has been deleted.",
  "quorvel.sessionMenu.duplicateSection": "A section has this name already. Choose another."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
