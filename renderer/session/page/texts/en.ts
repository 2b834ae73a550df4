const texts = {
  "session.page.loading": "Loading the conversation…",
  "session.page.loadFailed": "Couldn’t load this conversation: {{reason}}",
  "quorvel.sessions.retry": "Try again"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
