/**
 * English texts of the tabs, whose keys the Chinese texts are checked against.
 */
const texts = {
  "tab.draft.files": "The conversation without a project has left files",
  "command.tab.reopenClosed": "Reopen closed tab",
  "command.tab.next": "Next tab",
  "command.tab.position": "Tab {{number}}",
  "command.tab.previous": "Previous tab",
  "session.tab.unknown": "Unknown conversation",
  "session.tab.list": "Open conversations",
  "session.tab.title": "Conversation title",
  "session.tab.working": "Working",
  "session.tab.unread": "Needs your attention"
} as const
export default texts

/**
 * Merges these keys into the shared `Texts` interface, so a key removed above disappears from that
 * type too.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
