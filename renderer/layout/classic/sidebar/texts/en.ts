/**
 * Gives the English wording of the sidebar under dotted keys, kept as literal types by `as const`,
 * so that other languages can be checked against it.
 */
const texts = {
  "sidebar.project.recentSessions": "Recent conversations",
  "sidebar.project.viewAllSessions": "All conversations",
  "sidebar.session.working": "The assistant is working",
  "sidebar.session.asks": "Waiting for you",
  "sidebar.session.error": "Stopped by an error",
  "sidebar.session.unseen": "Unread",
  "workspace.type.local": "Local",
  "workspace.type.sandbox": "Workspace"
} as const
export default texts
/**
 * Merges these keys into the shared `Texts` interface.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
