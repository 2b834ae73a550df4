/**
 * Holds the English texts for drafts, their readiness messages and a few commands, under dotted
 * keys. `as const` keeps the keys and texts as literal types, which the declaration at the end
 * merges into the shared `Texts` interface. The Chinese tables are checked against the type of
 * this table. The `quorvel.sessions.error.` keys are put together at run time from a failure code,
 * so a search for a full key may find no use of it.
 */
const texts = {
  "quorvel.mode.failed": "Couldn’t prepare a folder for this conversation. Try again.",
  "quorvel.research.eyebrow": "Academic writing assistant",
  "quorvel.research.title": "Where shall we start today?",
  "quorvel.research.description": "Find sources, shape an argument, revise a draft. A question is enough to begin.",
  "quorvel.research.directions": "Ways to begin",
  "quorvel.research.example1": "Survey a field’s recent work",
  "quorvel.research.example2": "Turn my outline into an intro",
  "quorvel.research.example3": "Check formulas and citations",
  "quorvel.mode.managed": "No project",
  "quorvel.sessions.connecting": "Connecting…",
  "quorvel.sessions.preparing": "Preparing the conversation…",
  "quorvel.sessions.error.login": "Sign in to start a conversation.",
  "quorvel.sessions.error.network": "Couldn’t connect. Check your network.",
  "quorvel.sessions.error.timeout": "Preparing the conversation is taking too long. What you typed is kept.",
  "quorvel.sessions.error.service": "Couldn’t prepare the conversation. What you typed is kept.",
  "quorvel.sessions.error.locked": "Another program is using your sign-in. Try again in a moment.",
  "quorvel.sessions.error.account-changed": "The account has changed. Try again.",
  "session.new.project.search": "Search projects",
  "session.new.project.clear": "Clear search",
  "session.new.project.add": "Open a folder…",
  "session.new.project.new": "Choose a project folder",
  "session.new.project.noMatch": "No matching project",
  "session.new.title": "New conversation",
  "session.new.lastModified": "Last used",
  "session.new.git.none": "Not under Git",
  "session.new.worktree.main": "Main checkout",
  "session.new.worktree.mainWithBranch": "Main checkout ({{branch}})",
  "session.new.worktree.create": "New worktree",
  "command.category.project": "Project",
  "command.category.view": "View",
  "command.input.focus": "Go to the message box",
  "command.palette": "Command palette"
} as const
export default texts

/**
 * Affects only type checking and emits no code. The texts themselves leave through the default
 * export.
 */
declare module "#renderer/kit/language/texts.ts" {
  // Merges with the existing interface instead of replacing it, so other modules can add their own
  // texts in the same way.
  interface Texts extends Readonly<typeof texts> {}
}
