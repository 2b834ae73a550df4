const texts = {
  "session.page.loading": "Loading the conversation…",
  "session.page.loadFailed": "Couldn’t load this conversation: {{reason}}",
  "quorvel.sessions.retry": "Try again",
  "session.page.views": "What to show",
  "session.tab.session": "Conversation"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
